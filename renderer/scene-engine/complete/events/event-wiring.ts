/*
 * Ties event binding to a scene's lifecycle: once the bus reports the scene ready, one handler
 * chooses a host and binds the events, and before disposal the other sends `scene.dispose` and
 * releases what was bound. The two share `bound`, the live binding, and `gone`, a promise by which
 * teardown frees a load that still waits for scripts. Nothing is bound without a deployed runtime,
 * or when the options or an interaction block switch events off.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { recordOf } from '#renderer/scene-engine/basics/values'
import type { LifecycleBus } from '#renderer/scene-engine/load/lifecycle-bus'
import { LOAD_EVENTS, TEARDOWN_EVENTS, type LoadEvent } from '#renderer/scene-engine/load/lifecycle-events'
import type { LoadOptions } from '#renderer/scene-engine/load/load-options'
import type { ExecutorOptions } from './core-binding-executor.ts'
import type { EventHost } from './event-host.ts'
import { createPointerEventDispatcher } from './pointer-host.ts'
import { bindSceneEventRuntime, type SceneEventRuntime } from './scene-events.ts'

declare module '#renderer/scene-engine/load/load-options' {
  interface LoadOptions extends Pick<ExecutorOptions, 'mutationOptions' | 'enablePageScripts'> {
    eventHost?: EventHost
    eventHostFactory?: (event: LoadEvent) => EventHost | null
  }
  interface RuntimeParts {
    eventMechanism?: SceneEventRuntime | null
    sceneSessionId?: string
    sceneToken?: string
  }
}

/** Binds a scene's events once it has loaded, and tells it before it goes. */
export function wireEventMechanism(bus: LifecycleBus, options: LoadOptions) {
  let bound: SceneEventRuntime | null = null
  const gone = Promise.withResolvers<void>()

  bus.on(LOAD_EVENTS.onSceneReady, {
    name: 'eventMechanism:bind',
    priority: 10,
    async handler(event) {
      const runtime = event.deployed
      if (!runtime || !bindsSceneEvents(event, options)) return
      const { scene, camera, renderer, controls } = runtime
      const canvas = renderer?.domElement ?? options.canvas
      // A host given outright wins over the factory. A factory that returns null falls through to
      // the pointer dispatcher, which in turn gives null without a canvas.
      const host =
        options.eventHost ??
        options.eventHostFactory?.(event) ??
        createPointerEventDispatcher({ canvas, camera, scene, sceneRuntime: runtime })
      const document = event.sceneJson ?? event.sourceSceneJson
      const binding = bindSceneEventRuntime(scene, {
        ...{ scene, camera, renderer, controls, sceneRuntime: runtime, host },
        sceneConfig: event.sceneConfig,
        sceneJsonRoot: document,
        jsonData: document,
        payload: event.normalizedPayload,
        objectList: event.objectList,
        records: event.normalizedPayload?.objectList,
        sceneToken: runtime.sceneSessionId ?? runtime.sceneToken,
        objectLifecycle: event.options._objectLifecycle,
        mutationOptions: options.mutationOptions,
        enablePageScripts: options.enablePageScripts,
        options: event.options,
      })
      // Runs even after teardown has won the race below, since losing a race cancels nothing.
      // `bound` is therefore set before the check, so that `release` has something to dispose.
      const keep = (made: SceneEventRuntime) => {
        bound = runtime.eventMechanism = made
        // the scene may have been disposed while its scripts were on their way
        if (runtime.runtimeContext.disposed) release()
      }
      // a script that waited as its scene went never ends, but the load must
      await Promise.race([binding.then(keep), gone.promise])
    },
  })

  bus.on(TEARDOWN_EVENTS.beforeDispose, {
    name: 'eventMechanism:dispose',
    priority: 10,
    handler(event) {
      const runtime = event.runtime
      // Has to come before the early return: while nothing is bound yet, the load may be the very
      // one that waits on this promise.
      gone.resolve()
      if (!bound) return
      const { scene, camera, renderer, controls } = runtime ?? {}
      const context: JsonRecord = { ...event, scene, camera, renderer, controls, sceneRuntime: runtime }
      // they run before the scene goes; what they wait for never comes
      bound.manager
        .dispatchPlatformEvent(null, 'scene.dispose', { ...context, sceneToken: bound.sceneToken })
        .catch(error =>
          sceneLogger.warn('[eventMechanism] scene.dispose dispatch failed; continuing teardown', { error }),
        )
      // Does not wait for the dispatch above, so a slow listener cannot hold up teardown.
      release()
      if (runtime) Object.assign(runtime, { eventMechanism: null })
    },
  })

  function release() {
    bound?.dispose()
    bound = null
  }
}

/**
 * The host's own `bindSceneEvents` decides whenever it is set. Otherwise the first truthy
 * `interaction` counts, and only an explicit false in it switches events off. The blocks are not
 * merged: an empty `interaction` in the options' scene config hides a false in `worldInfo`.
 */
function bindsSceneEvents({ sceneConfig, worldInfo }: LoadEvent, options: LoadOptions) {
  const interaction = [options.sceneConfig, sceneConfig, worldInfo]
    .map(block => recordOf(block).interaction)
    .find(Boolean)
  return options.bindSceneEvents ?? recordOf(interaction).bindSceneEvents !== false
}

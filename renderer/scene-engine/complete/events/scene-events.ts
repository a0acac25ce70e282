/*
 * Makes one binding pass over a scene: it drops what an earlier pass with the same token bound,
 * finds or creates a listener manager, binds the records of scene, camera and objects, then sends
 * `scene.ready` and after it each `object.ready`. The token marks the bindings of a pass, so
 * `rebind` and `dispose` can take back exactly those. The manager must be in its slot on the
 * scene's context before binding starts, because `release` and later additions look it up there.
 */
import type { JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { kindKey, overlay, recordOf, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import type { ObjectLifecycleConfig } from '#renderer/scene-engine/deploy/object-lifecycle'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { SceneDocument } from '#renderer/scene-engine/document/scene-document'
import { bindDomainSceneEvents } from '#renderer/scene-engine/complete/domains/domain-events'
import { bindInfoPanelDismissals } from '#renderer/scene-engine/complete/panels/dismissal'
import { attachedRecordOf, attachRecordToObject } from '#renderer/scene-engine/scope/attached-record'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import {
  attachEventListenerManager,
  detachEventListenerManager,
  getActiveEventListenerManager,
  type EventListenerManager,
} from '#renderer/scene-engine/complete/services/event-manager-slot'
import { createTimerScheduler } from '#renderer/scene-engine/complete/scripts/timers'
import type { Object3D, Scene } from 'three'
import { bindEventsFromRecord } from './bind-events.ts'
import { createCoreBindingExecutor, type ExecutorOptions } from './core-binding-executor.ts'
import { getHalvixIdsWithBindingsForEvent } from './event-bindings.ts'
import type { EventContext, EventHandler } from './event-context.ts'
import type { EventHost } from './event-host.ts'
import { createEventMechanism } from './event-mechanism.ts'
import { replayObjectReady } from './object-events.ts'

export type SceneEventOptions = EventContext &
  Pick<ExecutorOptions, 'mutationOptions' | 'enablePageScripts'> & {
    sceneSessionId?: string
    /** False keeps what an earlier pass with the same token has bound. */
    replaceExisting?: boolean
    sceneJsonRoot?: SceneDocument | null
    jsonData?: SceneDocument | null
    records?: unknown
    objectList?: unknown
    coreBindingExecutor?: EventHandler
    manager?: EventListenerManager | null
    host?: EventHost | null
    objectLifecycle?: ObjectLifecycleConfig | null
  }

/** What one pass over a scene has bound. */
export type SceneEventRuntime = {
  sceneToken: string
  manager: EventListenerManager
  bindingIds: string[]
  /** Reads the live objects' records again. */
  rebind(): Promise<string[]>
  dispose(): void
}

let tokens = 0

/** Binds all that a scene's records listen to, then tells them that the scene is ready. */
export async function bindSceneEventRuntime(scene: Scene, options: SceneEventOptions = {}) {
  if (!scene) throw new Error('[eventMechanism] bindSceneEventRuntime requires scene')
  const context = completeContext(scene)
  // A token of blanks counts as missing. With neither token nor session id the pass gets a
  // numbered one, such as `scene-events-1`.
  const sceneToken =
    trimmed(options.sceneToken) || trimmed(options.sceneSessionId) || `scene-events-${++tokens}`
  const document = options.sceneJsonRoot ?? options.jsonData
  const listed = [options.records, options.objectList, recordOf(options.payload).objectList]
  // The first value that is an array is used, even an empty one; the lists are not joined.
  const records = recordsOf([...listed, recordOf(document).objectList].find(Array.isArray))
  if (options.replaceExisting !== false) release()

  const timerScheduler = createTimerScheduler()
  // A manager that is passed in or already active is used as it stands. The host, the executor
  // options and the timer scheduler of this call serve only a newly made one.
  const manager =
    options.manager ??
    getActiveEventListenerManager(context) ??
    createEventMechanism({
      host: options.host,
      runtimeScope: context,
      coreBindingExecutor:
        options.coreBindingExecutor ??
        createCoreBindingExecutor({
          sceneConfig: (document?.sceneConfig ?? options.sceneConfig) as JsonRecord | undefined,
          mutationOptions: options.mutationOptions,
          enablePageScripts: options.enablePageScripts,
          timerScheduler,
        }),
    })
  attachEventListenerManager(manager, sceneToken, context)

  // The first binding happens inside this literal, so callers get hold of `rebind` and `dispose`
  // only once it is complete.
  const runtime: SceneEventRuntime = {
    sceneToken,
    manager,
    bindingIds: await bindAll(),
    // Binds anew without sending `scene.ready` or `object.ready` again.
    async rebind() {
      release()
      return (runtime.bindingIds = await bindAll())
    },
    dispose() {
      // Goes first, while the manager may still be in its slot, because `release` sends its
      // notices to the active one.
      release()
      timerScheduler.clearAll()
      // If another manager has taken the slot since, it is left in place and only this pass's own
      // manager is disposed.
      if (getActiveEventListenerManager(context) === manager) detachEventListenerManager(context)
      else manager.dispose()
      sceneLogger.info('[eventMechanism] bindSceneEventRuntime disposed', { sceneToken })
    },
  }
  // Awaited, so a listener that fails makes the whole call reject before any `object.ready` is
  // sent.
  if (getHalvixIdsWithBindingsForEvent('scene.ready', context).length > 0)
    await manager.dispatchPlatformEvent(null, 'scene.ready', { ...options, scene, sceneToken })
  const { objectLifecycle } = options
  await replayObjectReady({ sceneJsonRoot: document, objectList: records, objectLifecycle }, context)
  sceneLogger.info('[eventMechanism] bindSceneEventRuntime ready', {
    sceneToken,
    bindingCount: runtime.bindingIds.length,
  })
  return runtime

  async function bindAll() {
    const binding = { manager, sceneToken, runtimeScope: context }
    const descendants: Object3D[] = []
    // Gathered before the first await, so objects that are added while binding goes on are not
    // part of this pass.
    scene.traverse(object => object !== scene && descendants.push(object))
    // The runtime's camera steps in only when the option is undefined; an explicit null means no
    // camera.
    const { camera = options.sceneRuntime?.camera } = options
    attachRuntimeRecord(scene, 'scene', 'halvix-scene-root')
    const ids = [await bindEventsFromRecord(scene, binding)]
    if (camera) {
      attachRuntimeRecord(camera, 'camera', 'halvix-camera')
      ids.push(await bindEventsFromRecord(camera, binding))
    }
    // A camera that also hangs in the scene has been bound above, and a second time would double
    // its listeners.
    const others = descendants.filter(object => object !== camera)
    ids.push(...(await Promise.all(others.map(object => bindEventsFromRecord(object, binding)))))
    ids.push(bindInfoPanelDismissals(scene, binding))
    // What domains bind is not among the returned ids, so `bindingIds` does not count it.
    await bindDomainSceneEvents(scene, { ...options, records, sceneToken, manager })
    return ids.flat()
  }

  /** The scene and its camera have records only in the list. */
  function attachRuntimeRecord(object: Object3D, kind: string, fallbackId: string) {
    const listed = records.find(({ objType, type }) => kindKey(objType || type) === kind)
    if (!listed) return
    const old = attachedRecordOf(object)
    // The id in the list wins over one the object already has. A listed scene without any id ends
    // up as `halvix-scene-root`.
    const halvixId = idOf(listed) || trimmed(listed.id) || idOf(old) || fallbackId
    attachRecordToObject(object, overlay(old, listed, { objType: kind, halvixId }))
  }

  function release() {
    // Looked up afresh and not taken from the outer `manager`: the first call comes before that
    // constant is set, when reading it would throw.
    const manager = getActiveEventListenerManager(context)
    for (const { eventName } of context.eventBindingRegistry.takeBindingsOfScene(sceneToken))
      manager?.notifyBindingRemoved(eventName)
  }
}

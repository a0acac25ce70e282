/*
 * Creates the runtime that a load fills, and gives it an orderly end. With a canvas it gets a
 * drawing runtime whose frame hooks lead to the lifecycle bus; otherwise it gets a headless one.
 * The scene is then bound to the load's runtime context, and start and dispose are replaced by
 * versions that share one flag. Disposal announces itself, empties the scene, disposes the
 * underlying runtime, and announces that it is done.
 */
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { attempt } from '#renderer/scene-engine/basics/pending'
import type { NormalizedScene } from '#renderer/scene-engine/document/scene-document'
import {
  createHeadlessRuntime,
  createSceneRuntime,
  resolveRenderLoopOptions,
  type SceneRuntime,
} from '#renderer/scene-engine/runtime/scene-runtime'
import { bindRuntimeContext } from '#renderer/scene-engine/scope/context-binding'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { createFrameHookBridge } from './bus-bridges.ts'
import type { LifecycleBus } from './lifecycle-bus.ts'
import { buildLoadEventPayload, TEARDOWN_EVENTS } from './lifecycle-events.ts'
import type { LoadedScene, LoadOptions } from './load-options.ts'
import { emptyScene, isResourceAutoCleanup } from './scene-reset.ts'

export type RunOptions = LoadOptions & { _lifecycleBus: LifecycleBus; _runtimeContext: RuntimeContext }

/** Still empty, but complete: it can be disposed from here on, whatever becomes of the load. */
export function createLoadRuntime(normalized: NormalizedScene, options: RunOptions) {
  const { canvas, composer, _lifecycleBus: lifecycleBus, _runtimeContext: runtimeContext } = options
  const { canvasWidth, canvasHeight, renderLoopConfig } = normalized
  // The resolved loop options are spread last, so they win over the document's raw ones.
  const config = {
    canvasWidth,
    canvasHeight,
    camera: normalized.cameraConfig,
    renderer: normalized.rendererConfig,
    controls: normalized.controlsConfig,
    renderLoop: {
      ...renderLoopConfig,
      ...resolveRenderLoopOptions(renderLoopConfig, options.renderLoopUserPolicy),
    },
  }
  // The bridge gets a function because `frame` has no value until the call returns. Calling that
  // function during creation would throw.
  const frame: SceneRuntime = canvas
    ? createSceneRuntime({ canvas, config, composer, ...createFrameHookBridge(lifecycleBus, () => frame) })
    : createHeadlessRuntime(config)
  bindRuntimeContext(frame.scene, runtimeContext)
  // A copy of the frame: the start and dispose installed below are set on this object, while
  // `frame` keeps the original ones.
  const runtime: LoadedScene = {
    ...frame,
    normalizedPayload: normalized.payload,
    runtimeContext,
    lifecycleBus,
  }
  installLifecycleDispose(runtime, isResourceAutoCleanup(normalized, options))
  return runtime
}

function installLifecycleDispose(runtime: LoadedScene, autoCleanup: boolean) {
  const { scene, lifecycleBus: bus, runtimeContext, dispose, start } = runtime
  const announce = (eventName: string) =>
    bus.emitLoadSync(eventName, buildLoadEventPayload(eventName, { options: bus.loadOptions, runtime }))
  let disposed = false
  // Once disposed, starting does nothing, so a late call can't revive the loop.
  runtime.start = () => void (disposed || start())
  runtime.dispose = () => {
    if (disposed) return
    // Set before anything is announced, so that a handler which calls dispose again returns at
    // once instead of tearing down twice.
    disposed = true
    // If a beforeDispose handler throws, the teardown below still runs. The error then goes on to
    // the caller, and onDisposed isn't announced.
    try {
      announce(TEARDOWN_EVENTS.beforeDispose)
    } finally {
      attempt(runtimeContext.dispose, error =>
        sceneLogger.warn('[createJsonScene] runtimeContext dispose failed:', error),
      )
      // before the renderer goes, which is what frees the graphics memory
      emptyScene(scene, autoCleanup)
      dispose()
      // Only now, because emptying the scene frees just the backdrop textures loaded for it; this
      // also lets go of those a caller has set.
      scene.background = scene.environment = scene.fog = null
    }
    announce(TEARDOWN_EVENTS.onDisposed)
  }
}

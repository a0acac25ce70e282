/*
 * Turns a scene document into a runtime: it normalises the document, checks the renderer revision,
 * creates the runtime, deploys the records and runs the fit steps, in that order.
 * `createJsonScene` awaits the deploy and the handlers of each stage, while
 * `createJsonSceneSimple` goes through the same chain without waiting and announces fewer stages.
 * Both begin in `beginLoad`, which gives each load a lifecycle bus and a runtime context of its
 * own, so that loads can overlap. One `options` object carries these two through all the steps.
 */
import { rewriteAssetUrls } from '#renderer/scene-engine/assets/asset-gateway'
import { installAssetBaseOverride } from '#renderer/scene-engine/assets/asset-urls'
import { createStepTable } from '#renderer/scene-engine/basics/step-table'
import { resolveRendererRevisionSupport } from '#renderer/scene-engine/defaults/revision'
import { applyDefaultLightsAndCamera } from '#renderer/scene-engine/defaults/scene-defaults'
import { resolveLoadObjectLifecycle } from '#renderer/scene-engine/deploy/object-lifecycle'
import { warnIntroNeedsAsync } from '#renderer/scene-engine/document/intro-config'
import { resolveNormalizeOptions } from '#renderer/scene-engine/document/normalize-options'
import { normalizeScenePayload } from '#renderer/scene-engine/document/normalize-scene'
import type { NormalizedScene, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import { createRuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import { deployJsonScene, deployJsonSceneSync, revisionContextOf } from './deploy-scene.ts'
import { createLifecycleBus, type LifecycleBus } from './lifecycle-bus.ts'
import {
  buildLifecycleContext,
  buildLoadEventPayload,
  buildRuntimeReadyContext,
  LOAD_EVENTS,
  pluginHostOf,
  TEARDOWN_EVENTS,
} from './lifecycle-events.ts'
import type { CanvasRuntime, LoadedScene, LoadOptions } from './load-options.ts'
import { createLoadRuntime, type RunOptions } from './load-runtime.ts'

/**
 * Options with a canvas element give the type of a canvas runtime. This is settled by type alone:
 * both loads cast their result and check nothing at run time.
 */
type Loaded<Options> = Options extends { canvas: HTMLCanvasElement } ? CanvasRuntime : LoadedScene

/** The engine's own handlers on the bus of a load that waits. */
export const loadWirings = createStepTable<(bus: LifecycleBus, options: LoadOptions) => void>()([
  'intro',
  'css3d',
  'eventMechanism',
])

/** What both loads do between the deploy and "load:afterCameraFit". */
export const fitSteps = createStepTable<(runtime: LoadedScene, normalized: NormalizedScene) => unknown>()([
  'cameraFit',
])

/**
 * Builds a document into a scene that is ready to be started. Bad records are skipped with a warning.
 * A load that fails disposes nothing: that is for whoever took the runtime in `onRuntimeReady`.
 */
export async function createJsonScene<Options extends LoadOptions>(
  document: SceneDocument,
  loadOptions?: Options,
) {
  const options = beginLoad(document, loadOptions, loadWirings)
  const { _lifecycleBus: bus, _runtimeContext: context } = options
  // One object serves the whole load and gains fields on the way: first `normalized`, then those
  // of the runtime. Handlers of early stages therefore see less than those of later ones.
  const event = buildLoadEventPayload(LOAD_EVENTS.beforeNormalize, { options, payload: document })
  // a scene that was disposed on the way has nothing more to announce
  const announce = (eventName: string) => bus.emit(eventName, { ...event }, () => context.disposed)
  // Installed before the first announcement, so that handlers resolve asset paths against this
  // load's base too, and put back in `finally` whether the load succeeds or fails.
  const restoreAssetBase = installAssetBaseOverride(document, options)
  try {
    await announce(TEARDOWN_EVENTS.beforeCancel)
    return (await load().catch(async error => {
      // Emitted without the check for a disposed scene, unlike `announce`. The caller gets the
      // original error once the handlers are done, unless one of them throws.
      await bus.emit(LOAD_EVENTS.onError, { ...event, error })
      throw error
    })) as Loaded<Options>
  } finally {
    restoreAssetBase()
  }

  async function load() {
    await bus.emit(LOAD_EVENTS.beforeNormalize, event)
    // Reads `document`, not `event.payload`, so a handler that puts another payload on the event
    // doesn't change what is loaded.
    const normalized = (event.normalized = normalizeSceneForLoad(document, options))
    await announce(LOAD_EVENTS.afterNormalize)
    resolveRendererRevisionSupport(revisionContextOf(normalized))
    await announce(LOAD_EVENTS.beforeRuntime)
    const runtime = createLoadRuntime(normalized, options)
    // `Object.assign` returns `event` itself, so the base context and the event are one object,
    // and fields added after the deploy show in both.
    options._lifecycleBaseCtx = Object.assign(event, buildRuntimeReadyContext(runtime, normalized, options))
    await announce(LOAD_EVENTS.onRuntimeReady)
    await announce(LOAD_EVENTS.beforeDeploy)
    await deployJsonScene(runtime, normalized, options)
    // Brings the event up to date with the deployed scene before the handlers of `afterDeploy` see
    // it.
    Object.assign(event, buildLifecycleContext(runtime, normalized, options))
    await announce(LOAD_EVENTS.afterDeploy)
    // Called in the order of the table and not awaited, so a step has to finish its work
    // synchronously to be done before `afterCameraFit`.
    for (const step of fitSteps) step(runtime, normalized)
    await announce(LOAD_EVENTS.afterCameraFit)
    // Still part of the load: a handler that throws here makes the whole load reject, although the
    // scene is built.
    await announce(LOAD_EVENTS.onSceneReady)
    return runtime
  }
}

/** For callers that can't wait: no pictures behind the scene, no embedded native scene, no intro, no events. */
export function createJsonSceneSimple<Options extends LoadOptions>(
  document: SceneDocument,
  loadOptions?: Options,
) {
  // The empty list leaves out the engine's own wirings; a host's plugins are still bound to the
  // bus.
  const options = beginLoad(document, loadOptions, [])
  const normalized = normalizeSceneForLoad(document, options)
  const announce = (eventName: string, fields = {}) =>
    options._lifecycleBus.emitLoadSync(eventName, {
      phase: eventName,
      options,
      normalized,
      payload: document,
      ...fields,
    })
  warnIntroNeedsAsync(normalized.sceneConfig.intro)
  announce(LOAD_EVENTS.afterNormalize)
  resolveRendererRevisionSupport(revisionContextOf(normalized))
  const runtime = createLoadRuntime(normalized, options)
  announce(LOAD_EVENTS.onRuntimeReady, buildRuntimeReadyContext(runtime, normalized, options))
  deployJsonSceneSync(runtime, normalized, options)
  for (const step of fitSteps) step(runtime, normalized)
  announce(LOAD_EVENTS.onSceneReady, buildLifecycleContext(runtime, normalized, options))
  return runtime as Loaded<Options>
}

export function normalizeSceneForLoad(document: SceneDocument, options: LoadOptions = {}) {
  const runtimeLoadOptions = resolveNormalizeOptions(document, options)
  const normalized = normalizeScenePayload(document, options)
  // `assetGateway` goes before `resourceProxy`; the second counts only where the first is null or
  // undefined.
  rewriteAssetUrls(normalized, options.assetGateway ?? options.resourceProxy)
  applyDefaultLightsAndCamera(normalized, runtimeLoadOptions)
  // Kept with the scene so that a later deploy works with the options resolved here.
  normalized.runtimeLoadOptions = runtimeLoadOptions
  return normalized
}

/**
 * Stored options win, and `options` is then ignored. It counts only for a scene that doesn't carry
 * any, whose options are worked out from its source document.
 */
export const resolveRuntimeLoadOptions = (normalized: NormalizedScene, options?: LoadOptions) =>
  normalized.runtimeLoadOptions ?? resolveNormalizeOptions(normalized.sourcePayload, options)

function beginLoad(
  document: SceneDocument,
  given: LoadOptions = {},
  wirings: typeof loadWirings | [],
): RunOptions {
  // A shallow copy, so that fields set on it during the load don't end up on the caller's object.
  // Nested values are still shared.
  const options = { ...given }
  const { bus } = createLifecycleBus(options)
  // Wirings and plugins are bound before either load emits anything, so they can hear the first
  // stage. The engine's own come first.
  for (const wire of wirings) wire(bus, options)
  pluginHostOf(options)?.bindLifecycleBus?.(bus)
  // The fixed fields follow the spread and override the caller's: even with `resetScene: false` a
  // load resets, and it never reuses the bus or context of another load.
  return {
    ...options,
    resetScene: true,
    _lifecycleBus: bus,
    _runtimeContext: createRuntimeContext(),
    _objectLifecycle: resolveLoadObjectLifecycle(options, document),
  }
}

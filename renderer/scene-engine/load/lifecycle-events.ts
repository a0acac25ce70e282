/*
 * Defines the event names of a load and the objects that handlers receive with them. Load events
 * start out small and can take on more fields, up to the full lifecycle context, which extends the
 * runtime-ready one. Frame events have a fixed shape of their own. The event types are largely
 * derived from the builder functions, so changing what a builder returns changes what handlers may
 * read.
 */
import type { JsonRecord } from '#contracts/json'
import type { NormalizedScene, SceneDocument } from '#renderer/scene-engine/document/scene-document'
import type { SceneRuntime } from '#renderer/scene-engine/runtime/scene-runtime'
import type { LoadedScene, LoadOptions } from './load-options.ts'

export const LOAD_EVENTS = Object.freeze({
  beforeNormalize: 'load:beforeNormalize',
  afterNormalize: 'load:afterNormalize',
  beforeRuntime: 'load:beforeRuntime',
  onRuntimeReady: 'load:onRuntimeReady',
  beforeDeploy: 'load:beforeDeploy',
  onDeployProgress: 'load:onDeployProgress',
  afterDeploy: 'load:afterDeploy',
  afterCameraFit: 'load:afterCameraFit',
  onSceneReady: 'load:onSceneReady',
  onAssetsReady: 'load:onAssetsReady', // no load emits it
  onError: 'load:onError',
})

export const TEARDOWN_EVENTS = Object.freeze({
  beforeCancel: 'teardown:beforeCancel',
  onDeployCancelled: 'teardown:onDeployCancelled', // no load emits it
  beforeDispose: 'teardown:beforeDispose',
  onDisposed: 'teardown:onDisposed',
})

/**
 * The `frame:` prefix carries meaning: the bus gives handlers of such names a FrameEvent, and all
 * others a LoadEvent. Freezing keeps the literal types that this match needs.
 */
export const FRAME_EVENTS = Object.freeze({
  beforeFrame: 'frame:beforeFrame',
  beforeRender: 'frame:beforeRender',
  afterRender: 'frame:afterRender',
})

export type RuntimeReadyFields = ReturnType<typeof buildRuntimeReadyContext>
export type DeployReport = { done: number; total: number; id: string; jobPhase: number }

/** It grows as the load goes on. */
export type LoadEvent = Partial<Omit<ReturnType<typeof buildLifecycleContext>, 'payload'>> & {
  /**
   * The bus overwrites it with the event's name whenever it emits.
   */
  phase: string
  options: LoadOptions
  payload?: SceneDocument
  deploy?: DeployReport
  error?: unknown
}

/**
 * Here the runtime's fields are certain to be there, whereas in a plain LoadEvent they are
 * optional.
 */
export type RuntimeEvent = LoadEvent & RuntimeReadyFields
export type FrameEvent = ReturnType<typeof buildFrameEventPayload>

/**
 * The given fields are spread last and win over the defaults, including the empty options.
 */
export const buildLoadEventPayload = (phase: string, fields: Partial<LoadEvent> = {}): LoadEvent => ({
  phase,
  options: {},
  ...fields,
})

type FrameFields = { now?: number; deltaSeconds?: number; runtime?: SceneRuntime }

/**
 * Without a runtime, the scene and its companions are null and the times are 0, so a handler finds
 * the same keys in each frame event.
 */
export const buildFrameEventPayload = (
  phase: string,
  { now = 0, deltaSeconds = 0, runtime }: FrameFields = {},
) => ({
  phase,
  now,
  deltaSeconds,
  scene: runtime?.scene ?? null,
  camera: runtime?.camera ?? null,
  renderer: runtime?.renderer ?? null,
  renderLoop: runtime?.renderLoop ?? null,
  clock: null,
})

export type PluginHost = JsonRecord & { bindLifecycleBus?(bus: LoadedScene['lifecycleBus']): void }

/**
 * A host given directly in the options goes before one in the context; with neither, the result is
 * null.
 */
export const pluginHostOf = ({ pluginHost, context }: LoadOptions): PluginHost | null =>
  pluginHost ?? context?.pluginHost ?? null

export function buildRuntimeReadyContext(
  runtime: SceneRuntime,
  normalized: NormalizedScene,
  options: LoadOptions,
) {
  const { scene, camera, renderer, controls, renderLoop } = runtime
  const { payload, worldInfo, sceneConfig, objectList } = normalized
  // Some values appear under two names: `payload` and `normalizedPayload` are the same object, so
  // a change through one shows in the other. `sceneJson` is the compat payload, not that one.
  return {
    ...{ runtime, scene, camera, renderer, controls, renderLoop },
    ...{ normalized, payload, worldInfo, sceneConfig, objectList },
    sceneJson: normalized.compatPayload,
    sourceSceneJson: normalized.sourcePayload,
    normalizedPayload: payload,
    pluginHost: pluginHostOf(options),
  }
}

/**
 * The loaded scene is passed on as the runtime, so `runtime` and `deployed` are the same object
 * here.
 */
export const buildLifecycleContext = (
  deployed: LoadedScene,
  normalized: NormalizedScene,
  options: LoadOptions,
) => ({
  ...buildRuntimeReadyContext(deployed, normalized, options),
  controlsConfig: normalized.controlsConfig,
  deployed,
})

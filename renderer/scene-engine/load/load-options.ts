import type { JsonRecord } from '#contracts/json'
import type { AssetGateway } from '#renderer/scene-engine/assets/asset-gateway'
import type { AssetBaseOptions } from '#renderer/scene-engine/assets/asset-urls'
import type { ObjectLifecycleOptions } from '#renderer/scene-engine/deploy/object-lifecycle'
import type { NormalizeOptions } from '#renderer/scene-engine/document/normalize-options'
import type { StandardPayload } from '#renderer/scene-engine/document/scene-document'
import type { SubScenePolicy } from '#renderer/scene-engine/document/sub-scenes'
import type { Composer, RenderLoop } from '#renderer/scene-engine/runtime/render-loop'
import type { RenderLoopPolicy, SceneRuntime } from '#renderer/scene-engine/runtime/scene-runtime'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import type { WebGLRenderer } from 'three'
import type { LifecycleBus } from './lifecycle-bus.ts'
import type { FrameEvent, LoadEvent, PluginHost, RuntimeEvent } from './lifecycle-events.ts'

export type LifecycleHooks = {
  /** Whoever keeps this runtime can dispose it, also when the load then fails. */
  onRuntimeReady?(event: RuntimeEvent): unknown
  onSceneReady?(event: RuntimeEvent): unknown
  onDeployProgress?(event: RuntimeEvent): unknown
  onAssetsReady?(event: RuntimeEvent): unknown
  beforeFrame?(event: FrameEvent): unknown
  beforeRender?(event: FrameEvent): unknown
  afterRender?(event: FrameEvent): unknown
}

export interface LoadOptions
  extends LifecycleHooks, NormalizeOptions, AssetBaseOptions, ObjectLifecycleOptions {
  /** Without one, the scene is built but not drawn. */
  canvas?: HTMLCanvasElement
  composer?: Composer | null
  lifecycle?: LifecycleHooks
  pluginHost?: PluginHost
  /** Handed to every builder and deployer. */
  context?: JsonRecord & { pluginHost?: PluginHost }
  assetGateway?: AssetGateway
  resourceProxy?: AssetGateway
  subSceneNormalizePolicy?: SubScenePolicy
  renderLoopUserPolicy?: RenderLoopPolicy
  /** Whether what leaves the scene is freed, or only detached. */
  resourcePolicy?: { enabled?: boolean; autoCleanup?: boolean }
  introRoot?: Element
  /** A load that doesn't wait refuses what would need waiting, instead of skipping it. */
  strict?: boolean
  /** False keeps what the engine didn't put into the scene. */
  resetScene?: boolean
  // what a load adds to its own copy
  _lifecycleBus?: LifecycleBus
  _runtimeContext?: RuntimeContext
  _lifecycleBaseCtx?: LoadEvent
}

/** A subject that adds something to a loaded scene names it here by `declare module`. */
export interface RuntimeParts {
  normalizedPayload: StandardPayload
}

export type LoadedScene = SceneRuntime &
  RuntimeParts & {
    runtimeContext: RuntimeContext
    lifecycleBus: LifecycleBus
  }

/** A scene that was loaded onto a canvas. */
export type CanvasRuntime = LoadedScene & { renderer: WebGLRenderer; renderLoop: RenderLoop }

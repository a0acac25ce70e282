import type { SceneRootHolder } from '#renderer/scene-engine/document/default-model'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import type { SubScenePolicy } from '#renderer/scene-engine/document/sub-scenes'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import type { Camera, Object3D, Scene, WebGLRenderer } from 'three'
import type { ObjectLifecycleConfig } from './object-lifecycle.ts'

/** What every builder is told, with whatever the caller adds for its own deployers. */
export type DeployContext = SceneRootHolder & {
  runtimeContext: RuntimeContext
  scene?: Scene | null
  camera?: Camera | null
  renderer?: WebGLRenderer | null
  objectLifecycle?: ObjectLifecycleConfig | null
  /** The record is added to a scene that is already running. */
  dynamicLifecycleDispatch?: boolean
  awaitTextDeploy?: boolean
  subSceneNormalizePolicy?: SubScenePolicy
  onWarning?: (message: string) => void
  [field: string]: unknown
}

/**
 * Builds a record into its parent and registers it. It answers with a promise when the object arrives later,
 * and with anything else that is truthy when it has taken the record.
 */
export type RecordBuilder = (record: ObjectRecord, parent: Object3D, context: DeployContext) => unknown

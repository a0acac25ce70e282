import type { JsonRecord } from '#contracts/json'
import type { SceneCamera } from '#renderer/scene-engine/runtime/cameras'
import type { SceneControls } from '#renderer/scene-engine/runtime/controls'
import type { SceneRuntime } from '#renderer/scene-engine/runtime/scene-runtime'
import type { RuntimeContext } from '#renderer/scene-engine/scope/runtime-context'
import type { Object3D, Scene, WebGLRenderer } from 'three'
import type { EventBinding } from './event-bindings.ts'

/** What whoever answers an event is told, with whatever its host adds. */
export type EventContext = JsonRecord & {
  scene?: Scene | null
  camera?: SceneCamera | null
  renderer?: WebGLRenderer | null
  controls?: SceneControls | null
  sceneRuntime?: Partial<SceneRuntime> | null
  /** Still that of the scene when its objects have left it. */
  runtimeContext?: RuntimeContext
  sceneConfig?: JsonRecord
  sceneToken?: string
  /** The page's own event, where there was one. */
  nativeEvent?: Event
  object?: Object3D | null
  halvixId?: string
  eventName?: string
  binding?: EventBinding
}

export type EventHandler = (context: EventContext) => unknown

import type { Object3D, PerspectiveCamera, Scene, WebGLRenderer } from 'three'
import type { TrackingResolver } from '#director-document/camera/tracking'
import type { DirectorScene } from '#director-document/schema/scene'
import type { StageLighting, StageSettings } from '#director-document/schema/stage'
import type { Backdrop } from './backdrop.ts'

/** How a scene is shown. */
export type StageLook = {
  /** Width divided by height; 16:9 when absent. */
  aspect?: number
  /** Without it, the scene's own lights stay as they are. */
  lighting?: StageLighting
  settings?: StageSettings
  /** Gives the address of an imported model, by its path or id. */
  resolveExternalAsset?: (reference: string) => Promise<string>
}

/** A scene, live on a canvas. */
export type DirectorStage = {
  scene: Scene
  camera: PerspectiveCamera
  renderer: WebGLRenderer
  /** What it was built from. */
  source: DirectorScene
  backdrop: Backdrop
  objectOf(halvixId: string): Object3D | undefined
  resolveTarget: TrackingResolver
  /** Draws now, for the screen. */
  render(): void
  /** Draws a picture that is kept, and must be read at once. It fails while the graphics context is lost: all is black then. */
  draw(): HTMLCanvasElement
  /** Asks a started stage for a frame. */
  invalidate(): void
  start(): void
  dispose(): void
}

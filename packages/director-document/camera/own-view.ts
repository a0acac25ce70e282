import { sameJson } from '#contracts/json'
import { cross, isNear, lengthOf, normalize, subtract, vector } from '#director-document/math/vectors'
import { viewOf, type CameraView } from '#director-document/schema/camera'
import { defaultDirectorScene, type DirectorScene } from '#director-document/schema/scene'
import { frameBoxInViewport, type Box } from './frame-box.ts'

/** From the front and a little above: sets are open there. */
const DIRECTION = vector(1.2, 1.4, 5)
const WHOLE_PICTURE = { left: 0, top: 0, right: 1, bottom: 1, width: 1, height: 1 }

/** What a scene's camera gets with the first actor. */
export const FIRST_ACTOR = { position: vector(3, 2.2, 4), target: vector(0, 0.9, 0) }

/**
 * A scene's own camera shows all that there is to see until somebody chooses it. Nobody has where it still has the lens
 * of new scenes, and stands where the app has ever put one by itself.
 */
export function isChosen({ camera, controls: { target } }: CameraView) {
  const first = defaultDirectorScene().sceneConfig
  const { position, fov, near, far, roll, tracking } = camera
  const hasFirstLens = [fov - first.camera.fov, near - first.camera.near, far - first.camera.far].every(
    difference => difference === 0,
  )
  if (!hasFirstLens || roll !== undefined || tracking?.follow || tracking?.lookAt) return true
  const standsAt = (given: typeof FIRST_ACTOR) =>
    isNear(position, given.position, 1e-6) && isNear(target, given.target, 1e-6)
  const back = normalize(subtract(position, target))
  const framesThings = lengthOf(cross(back, normalize(DIRECTION))) < 1e-6 && back.z > 0
  return !(
    framesThings ||
    standsAt(FIRST_ACTOR) ||
    standsAt({ position: first.camera.position, target: first.controls.target })
  )
}

/** The same view, which stays as it is whatever there is to see. */
export const asChosen = ({ camera, controls }: CameraView): CameraView => ({
  camera: { ...camera, roll: camera.roll ?? 0 },
  controls,
})

/** A view of all that a box holds. */
export function ownView({ camera }: CameraView, box: Box, aspect: number): CameraView {
  const { position, target } = frameBoxInViewport({ ...camera, aspect }, box, DIRECTION, WHOLE_PICTURE)
  return { camera: { ...camera, position }, controls: { target } }
}

/**
 * An edited scene. Who changes a camera that nobody had chosen yet without moving it means the picture that they see: it
 * stays where it shows all things, which `resolve` tells, and doesn't go to the stored place.
 */
export async function withShownPlace(
  before: DirectorScene,
  after: DirectorScene,
  resolve: (scene: DirectorScene) => Promise<CameraView>,
): Promise<DirectorScene> {
  const [stored, edited] = [viewOf(before.sceneConfig), viewOf(after.sceneConfig)]
  const isMoved = !sameJson(stored.camera.position, edited.camera.position)
  if (isChosen(stored) || !isChosen(edited) || isMoved) return after
  const shown = await resolve({ ...after, sceneConfig: { ...after.sceneConfig, ...stored } })
  const view = {
    camera: { ...edited.camera, position: shown.camera.position },
    controls: sameJson(stored.controls, edited.controls) ? shown.controls : edited.controls,
  }
  return { ...after, sceneConfig: { ...after.sceneConfig, ...view } }
}

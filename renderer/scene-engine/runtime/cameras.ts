/*
 * Creates cameras from a document's camera section and adapts them to a viewport. Creation starts
 * from defaults and then goes through applyCameraConfig, which also serves cameras that already
 * exist. That function sets lens, position and orientation in this order, and ends by updating the
 * projection, with or without a fit to the viewport.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { finite, isFiniteNumber, kindKey } from '#renderer/scene-engine/basics/values'
import { readPosition, readRotation } from '#renderer/scene-engine/basics/vectors'
import { DEFAULT_CAMERA_POSITION } from '#renderer/scene-engine/document/runtime-records'
import { OrthographicCamera, PerspectiveCamera } from 'three'

export type SceneCamera = PerspectiveCamera | OrthographicCamera
export type Viewport = { width: number; height: number }

const DEFAULT_HALF_HEIGHT = 50

export function createCameraFromConfig(section: JsonRecord = {}, width = 1, height = 1): SceneCamera {
  const aspect = aspectOf(width, height)
  // An 800 by 400 view has aspect 2, so an orthographic camera starts out 200 wide and 100 high.
  const halfWidth = DEFAULT_HALF_HEIGHT * aspect
  const camera = ['orthographic', 'ortho'].includes(kindKey(section.type))
    ? new OrthographicCamera(-halfWidth, halfWidth, DEFAULT_HALF_HEIGHT, -DEFAULT_HALF_HEIGHT, 0.1, 2500)
    : new PerspectiveCamera(60, aspect, 0.1, 2500)
  applyCameraConfig(camera, section)
  return camera
}

/** What the section doesn't give stays, but for the position. */
export function applyCameraConfig(camera: SceneCamera, section: JsonRecord, viewport?: Viewport) {
  const lens = camera instanceof OrthographicCamera ? ['left', 'right', 'top', 'bottom', 'zoom'] : ['fov']
  // Only finite numbers are taken; a number written as a string leaves the camera's value alone.
  for (const key of ['near', 'far', ...lens])
    if (isFiniteNumber(section[key])) Reflect.set(camera, key, section[key])
  camera.position.copy(readPosition(section.position, DEFAULT_CAMERA_POSITION))
  // Has to follow the position, because lookAt turns the camera from where it stands.
  applyCameraOrientation(camera, section)
  if (viewport) fitCameraToViewport(camera, viewport)
  else camera.updateProjectionMatrix()
}

export function applyCameraOrientation(camera: SceneCamera, section: JsonRecord) {
  // A lookAt record wins, and any rotation is then ignored. Otherwise the angles come from
  // `rotation` or the section itself, with the camera's current ones as fallback.
  if (isRecord(section.lookAt)) {
    const { x, y, z } = readPosition(section.lookAt)
    return camera.lookAt(x, y, z)
  }
  const { x, y, z } = readRotation(isRecord(section.rotation) ? section.rotation : section, camera.rotation)
  camera.rotation.set(x, y, z)
}

export function fitCameraToViewport(camera: SceneCamera, { width, height }: Viewport) {
  if (camera instanceof OrthographicCamera) return fitOrthographicFrustum(camera, width, height)
  camera.aspect = aspectOf(width, height)
  camera.updateProjectionMatrix()
}

/** Keeps the height, whatever the zoom, so that refitting twice changes nothing. */
function fitOrthographicFrustum(camera: SceneCamera, width: number, height: number) {
  if (!(camera instanceof OrthographicCamera)) return
  // The frustum is centred again: top 30 and bottom -10 become 20 and -20, and at aspect 2 the
  // sides become -40 and 40. A height of 0 falls back to the default.
  camera.top = Math.abs(camera.top - camera.bottom) / 2 || DEFAULT_HALF_HEIGHT
  camera.bottom = -camera.top
  camera.right = camera.top * aspectOf(width, height)
  camera.left = -camera.right
  camera.updateProjectionMatrix()
}

function aspectOf(width: number, height: number) {
  // Both sides count as at least 1, so a collapsed canvas never divides by zero: 800 by 0 gives
  // 800.
  return Math.max(1, finite(width) ?? 1) / Math.max(1, finite(height) ?? 1)
}

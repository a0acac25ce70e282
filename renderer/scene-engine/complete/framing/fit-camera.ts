/*
 * Places a camera so that loaded content is in view, and tells the caller whether anything was
 * moved. autoFitCamera turns the payload's extent into a cube and hands it to fitCameraToBox,
 * unless the mode asks for the target alone to move. Controls with a target get a distance worked
 * out from the field of view; first-person controls, or none, get a standing place instead. Both
 * paths refuse an empty box, scale their clipping planes by the radius from measure, and refresh
 * the projection matrix after setting them.
 */
import { clamp, finite, trimmed } from '#renderer/scene-engine/basics/values'
import { readPosition, type Vector } from '#renderer/scene-engine/basics/vectors'
import { DEFAULT_EYE_HEIGHT } from '#renderer/scene-engine/complete/controls/first-person'
import { computePayloadExtent } from '#renderer/scene-engine/defaults/scene-extent'
import type { AspectHints, NormalizeOptions } from '#renderer/scene-engine/document/normalize-options'
import type { NormalizedScene } from '#renderer/scene-engine/document/scene-document'
import type { SceneCamera } from '#renderer/scene-engine/runtime/cameras'
import type { SceneControls } from '#renderer/scene-engine/runtime/controls'
import { Box3, MathUtils, Vector3, type PerspectiveCamera } from 'three'

export type FitOptions = {
  mode?: 'orbit' | 'firstPerson'
  /** From the target towards the camera. */
  viewDirection?: Vector
  eyeHeight?: number
  aspectHints?: AspectHints
}

const DEFAULT_DIRECTION = new Vector3(0.94, 0.58, 1.02)
const NEAREST = 0.048

/** After a load that asked for it. True when the camera or its target was moved. */
export function autoFitCamera(
  camera: SceneCamera,
  controls: SceneControls | null,
  normalized: NormalizedScene,
  options: NormalizeOptions,
) {
  const extent = options.autoFitCamera === true && computePayloadExtent(normalized.sourcePayload, options)
  if (!extent) return false
  const center = new Vector3().copy(extent.center)
  if (trimmed(options.autoFitCameraMode) !== 'targetOnly') {
    // The cube's edge is maxDim, so its half diagonal is 0.866 times that: a maxDim of 10 gives a
    // radius of 8.66, however flat the content is.
    const cube = new Box3().setFromCenterAndSize(center, new Vector3().setScalar(extent.maxDim))
    return fitCameraToBox(camera, controls, cube, {
      aspectHints: options.aspectHints,
      viewDirection: options.viewDirection,
    })
  }
  if (!controls?.target) return false
  controls.target.copy(center)
  controls.update()
  return true
}

/** Moves camera and target so that the box fills the view, with clipping planes and zoom limits to match. */
export function fitCameraToBox(
  camera: SceneCamera,
  controls: SceneControls | null,
  box: Box3,
  options: FitOptions = {},
) {
  // An explicit mode wins over the controls' own kind. Without a target there is nothing to orbit,
  // so even 'orbit' ends up here.
  if ((options.mode ?? controls?.halvixControlsKind) === 'firstPerson' || !controls?.target)
    return fitFirstPersonCameraToBox(camera, box, options)
  if (box.isEmpty()) return false
  const { center, radius, largestSide } = measure(box)
  const { fov, aspect } = camera as Partial<PerspectiveCamera>
  const vertical = Math.tan(MathUtils.degToRad(finite(fov) ?? 50) / 2)
  // The tighter of the two half angles decides, or a tall canvas would cut off the sides. At 50
  // degrees the vertical tangent is 0.466, so an aspect of 2 gives a distance of about 2.48 radii,
  // and one of 0.5 about 4.88.
  const narrowest = Math.max(0.0001, Math.min(vertical, vertical * usableAspect(aspect, options.aspectHints)))
  const distance = clamp((radius / narrowest) * 1.12 + radius * 0.08, radius * 1.03, radius * 80 + 600)
  const direction = new Vector3().copy(readPosition(options.viewDirection))
  // A vector without length stays zero in setLength, which would put the camera on its own target.
  if (direction.lengthSq() === 0) direction.copy(DEFAULT_DIRECTION)
  camera.position.copy(center).add(direction.setLength(distance))
  // For a radius of 1 seen from 2.48, distance / 3800 is far below NEAREST, so near is 0.048 and
  // far is 80.
  camera.near = Math.max(Math.min(distance / 3800, radius * 0.02), NEAREST)
  camera.far = Math.max(
    distance + radius * 22,
    largestSide * 14,
    radius * 80,
    distance * 6,
    camera.near * 400,
  )
  camera.updateProjectionMatrix()
  controls.target.copy(center)
  // Zooming must stop within the clipping planes: for that same radius the limits are 0.096 and
  // 72.
  controls.minDistance = Math.max(radius * 0.035, camera.near * 2)
  controls.maxDistance = camera.far * 0.9
  controls.update()
  return true
}

/** Stands the camera inside the box. */
function fitFirstPersonCameraToBox(camera: SceneCamera, box: Box3, { eyeHeight }: FitOptions = {}) {
  if (box.isEmpty()) return false
  const { center, radius, largestSide } = measure(box)
  // Position alone changes: the camera keeps the way it was facing.
  camera.position.set(
    center.x,
    center.y + (finite(eyeHeight) ?? DEFAULT_EYE_HEIGHT),
    center.z + radius * 0.35,
  )
  camera.near = Math.max(NEAREST, radius * 0.02)
  camera.far = Math.max(radius * 80, largestSide * 14, camera.position.y + radius * 22, camera.near * 400)
  camera.updateProjectionMatrix()
  return true
}

/**
 * The radius is half the diagonal, or half the largest side where squaring overflowed, or 15 for a
 * box that is a single point. It is therefore positive, as the divisions and clipping planes need,
 * while largestSide can still be 0.
 */
function measure(box: Box3) {
  const size = box.getSize(new Vector3())
  const largestSide = Math.max(...size)
  const radius =
    [size.length() / 2, largestSide / 2].find(length => Number.isFinite(length) && length >= 1e-6) ?? 15
  return { center: box.getCenter(new Vector3()), radius, largestSide }
}

/** A camera whose canvas isn't laid out yet has an absurd aspect. */
function usableAspect(own: number | undefined, hints: AspectHints = {}) {
  // A missing or zero aspect counts as 1 and passes the next test, so the hints matter just for
  // positive values out of range. An aspect of 1200 with a canvas wrap of 800 by 400 gives 2; with
  // no usable hint it is cut to 4.
  const aspect = Number(own) > 0 ? (finite(own) ?? 1) : 1
  if (aspect >= 0.12 && aspect <= 10) return clamp(aspect, 0.2, 4)
  const sizeOf = (element?: HTMLElement) =>
    element && { width: element.clientWidth, height: element.clientHeight }
  const sizes = [
    sizeOf(hints.rendererDomElement),
    hints.threeViewActive ? hints.mainViewRect : null,
    sizeOf(hints.canvasWrap),
  ]
  const hint = sizes.find(size => size && size.width > 2 && size.height > 2)
  return clamp(hint ? hint.width / hint.height : aspect, 0.2, 4)
}

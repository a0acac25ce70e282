/*
 * Reads poses and flags of the scene's objects from the live stage, and works out how much of the
 * picture a bounding box covers. measureSceneObjects refreshes the world matrices first, because
 * the projection reads the camera's inverse matrix as it stands. A box passes through
 * screenBoundsOfBox, which gives a rectangle in shares of the picture, and shareInFrame turns that
 * into one number. Whoever calls screenBoundsOfBox directly must have refreshed the camera before.
 */
import { Euler, Mesh, Quaternion, Vector3, type Box3, type Object3D, type PerspectiveCamera } from 'three'
import { boxCorners, type ScreenRectangle } from '#director-document/camera/frame-box'
import { clamp, copyVector, roundTo, type Vector } from '#director-document/math/vectors'
import type { DirectorScene } from '#director-document/schema/scene'
import { boxOf } from '#renderer/director/stage/boxes'
import type { DirectorStage } from '#renderer/director/stage/stage-types'

/** "checks" leaves out what no rule reads. */
export type MeasureMode = 'full' | 'checks'

/**
 * measureSceneObjects omits the optional fields for an object that the stage does not have, and
 * sets just the two flags in "checks" mode.
 */
export type MeasuredObject = { objectId: string; name: string; type: string; available: boolean } & Partial<{
  position: Vector
  rotation: Vector
  scale: Vector
  color: string
  visible: boolean
  sceneGraphVisible: boolean
  inFrame: number
}>

/** Where objects and camera are at this moment. Nothing is drawn. */
export function measureSceneObjects(
  stage: DirectorStage,
  scene: DirectorScene,
  time: number,
  mode: MeasureMode = 'full',
) {
  const { camera } = stage
  stage.scene.updateMatrixWorld()
  camera.updateMatrixWorld()
  const objects = scene.objectList.map(
    ({ halvixId: objectId, name = '', objType: type, material }): MeasuredObject => {
      const live = stage.objectOf(objectId)
      const entry = { objectId, name, type, available: live !== undefined }
      if (!live) return entry
      const flags = { visible: live.visible, sceneGraphVisible: live.visible }
      if (mode === 'checks') return { ...entry, ...flags }
      return {
        ...entry,
        position: worldPositionOf(live),
        rotation: copyVector(new Euler().setFromQuaternion(live.getWorldQuaternion(new Quaternion()))),
        scale: copyVector(live.getWorldScale(new Vector3())),
        color: material.color,
        ...flags,
        inFrame: projectedBoxCoverage(camera, boxOf(live)),
      }
    },
  )
  return {
    time,
    space: 'world',
    visibilityCoverage: 'not-measured',
    inFrameMeaning:
      'Projected bounding-box coverage only. visible/sceneGraphVisible are scene-graph flags, not pixel visibility or occlusion measurements.',
    units: { position: 'm', rotation: 'rad' },
    objects,
    camera: {
      position: worldPositionOf(camera),
      forward: copyVector(camera.getWorldDirection(new Vector3())),
      fov: camera.fov,
    },
  }
}

export const worldPositionOf = (object: Object3D) => copyVector(object.getWorldPosition(new Vector3()))

/**
 * Hidden parts are skipped together with everything below them. An undefined object gives an empty
 * list, so callers need no check of their own.
 */
export function visibleMeshesOf(object: Object3D | undefined) {
  const meshes: Mesh[] = []
  object?.traverseVisible(part => part instanceof Mesh && meshes.push(part))
  return meshes
}

/**
 * A near distance of 0 counts corners between the eye and the near plane too, unlike the default
 * of screenBoundsOfBox.
 */
const projectedBoxCoverage = (camera: PerspectiveCamera, box: Box3) =>
  roundTo(shareInFrame(screenBoundsOfBox(box, camera, 0)), 2)

/** From 0 to 1 across the picture, from its top left corner, and not clipped. Null for a box behind the camera. */
export function screenBoundsOfBox(
  box: Box3,
  camera: PerspectiveCamera,
  near = camera.near,
): ScreenRectangle | null {
  // The camera looks along negative z, so corners at or behind the near distance go before
  // projection: dividing by their depth would mirror them or blow them up. The rectangle encloses
  // just the corners that remain.
  const seen = (box.isEmpty() ? [] : boxCorners(box))
    .map(corner => new Vector3().copy(corner).applyMatrix4(camera.matrixWorldInverse))
    .filter(({ z }) => z < -near)
    .map(corner => corner.applyMatrix4(camera.projectionMatrix))
  if (!seen.length) return null
  // Projected x and y run from -1 to 1 with y upwards, so y is flipped: y = 1 becomes 0, the top
  // edge.
  const [across, down] = [seen.map(({ x }) => (x + 1) / 2), seen.map(({ y }) => (1 - y) / 2)]
  return {
    left: Math.min(...across),
    right: Math.max(...across),
    top: Math.min(...down),
    bottom: Math.max(...down),
  }
}

export function shareInFrame(rectangle: ScreenRectangle | null) {
  if (!rectangle) return 0
  const { left, right, top, bottom } = rectangle
  const area = (right - left) * (bottom - top)
  // A box seen edge-on has no area to divide by, so it counts as 1 when wholly inside the picture
  // and 0 otherwise.
  if (area <= 1e-9) return Number(left >= 0 && right <= 1 && top >= 0 && bottom <= 1)
  // With left -0.5, right 0.5, top 0 and bottom 1, the area is 1 and the clipped part 0.5 × 1, so
  // the share is 0.5.
  const clipped = (from: number, to: number) => clamp(to, 0, 1) - clamp(from, 0, 1)
  return (clipped(left, right) * clipped(top, bottom)) / area
}

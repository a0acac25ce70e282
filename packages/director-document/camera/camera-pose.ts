import { failure } from '#contracts/errors'
import {
  lookRotation,
  rollFromOrientation,
  slerp,
  viewingDirection,
  wrapAngle,
  type Quaternion,
} from '#director-document/math/rotations'
import { along, copyVector, distance, mix, mixVectors, type Vector } from '#director-document/math/vectors'
import { segmentAt } from '#director-document/plans/segments'
import type { CameraFrame, CameraView, Easing } from '#director-document/schema/camera'
import { resolveViewTracking, type TrackingResolver } from './tracking.ts'

/** Where a camera stands and what lens it has. A live camera is one, too. */
export type CameraPose = { position: Vector; quaternion: Quaternion; fov: number; near: number; far: number }

export function poseOfView(view: CameraView, resolve?: TrackingResolver): CameraPose {
  const { camera, controls } = resolveViewTracking(view, resolve)
  const { position, roll, fov, near, far } = camera
  return { position, quaternion: lookRotation(position, controls.target, roll), fov, near, far }
}

/** The view of a camera, with its target straight ahead. */
export function viewOfPose({ position, quaternion, fov, near, far }: CameraPose, ahead = 1): CameraView {
  const roll = rollFromOrientation(quaternion)
  return {
    camera: { position: copyVector(position), ...(Math.abs(roll) > 1e-7 && { roll }), fov, near, far },
    controls: { target: along(position, viewingDirection(quaternion), ahead) },
  }
}

export const targetDistance = ({ camera, controls }: CameraView) => distance(camera.position, controls.target)

/** A view whose camera was carried elsewhere. Lens and bindings stay. */
export const viewFromPose = (view: CameraView, position: Vector, orientation: Quaternion): CameraView => ({
  camera: { ...view.camera, position: copyVector(position), roll: rollFromOrientation(orientation) },
  controls: { target: along(position, viewingDirection(orientation), Math.max(0.1, targetDistance(view))) },
})

const easings: Record<Easing, (share: number) => number> = {
  linear: share => share,
  smooth: share => share * share * (3 - 2 * share),
  cut: share => (share < 1 ? 0 : 1),
}

/** The frames around a time, and how far the transition between them has come. */
export function cameraSegmentAt(frames: CameraFrame[], time: number) {
  const { from, to, share } = segmentAt(frames, time)
  return { from, to, share: easings[to.easing](share) }
}

/** The roll part of the way between two views, the shorter way round. */
export function mixRolls({ camera: from }: CameraView, { camera: to }: CameraView, share: number) {
  const start = from.roll ?? 0
  return wrapAngle(start + wrapAngle((to.roll ?? 0) - start) * share)
}

/** A plan's camera at a time. Bound objects count where the resolver finds them now. */
export function cameraPoseAt(frames: CameraFrame[], time: number, resolve?: TrackingResolver): CameraPose {
  if (!Number.isFinite(time)) throw failure('运镜时间无效')
  const { share, ...segment } = cameraSegmentAt(frames, time)
  const [from, to] = [
    resolveViewTracking(segment.from.view, resolve),
    resolveViewTracking(segment.to.view, resolve),
  ]
  const [a, b] = [poseOfView(from), poseOfView(to)]
  const position = mixVectors(a.position, b.position, share)
  const watches = resolve && (from.camera.tracking?.lookAt || to.camera.tracking?.lookAt)
  const target = mixVectors(from.controls.target, to.controls.target, share)
  return {
    position,
    quaternion: watches
      ? lookRotation(position, target, mixRolls(from, to, share))
      : slerp(a.quaternion, b.quaternion, share),
    fov: mix(a.fov, b.fov, share),
    near: mix(a.near, b.near, share),
    far: mix(a.far, b.far, share),
  }
}

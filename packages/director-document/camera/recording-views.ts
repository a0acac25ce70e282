/*
 * Works out the camera view to record at a moment of an animation, and whether it would change a
 * stored one. Plan keyframes go in, and a plain or bound view comes out. Bound views are resolved
 * first, since distances are measured between real points, and the bindings are put back last with
 * offsets that suit the result.
 */
import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import { along, mix, normalize, subtract } from '#director-document/math/vectors'
import { frameAt } from '#director-document/plans/segments'
import { copyJson } from '#director-document/records'
import type { CameraView } from '#director-document/schema/camera'
import type { AnimationPlan } from '#director-document/schema/plan'
import { cameraPoseAt, cameraSegmentAt, targetDistance, viewOfPose } from './camera-pose.ts'
import {
  holdBinding,
  mapBindings,
  missingTarget,
  mixBindings,
  resolveViewTracking,
  withTracking,
  type TrackingResolver,
} from './tracking.ts'

/** Whether recording one view over the other would change nothing. */
export function sameCameraView(a: CameraView, b: CameraView) {
  // A missing roll counts as 0 and missing tracking as empty, so such views still match.
  const whole = ({ camera, controls }: CameraView) => ({
    camera: { ...camera, roll: camera.roll ?? 0, tracking: camera.tracking ?? {} },
    controls,
  })
  return areAlike(whole(a), whole(b))
}

/** The view of a plan's camera at a time, with its bindings carried through. */
export function interpolatedCameraView(
  plan: AnimationPlan,
  time: number,
  resolve?: TrackingResolver,
): CameraView {
  // Negated so that NaN is refused too.
  if (!(time >= 0 && time <= plan.duration)) throw failure('请选择当前动画时长内的录帧时间')
  const { from, to, share } = cameraSegmentAt(plan.cameraFrames, time)
  // On a keyframe, at a segment's end or before a cut, one stored view serves, so differing
  // bindings don't matter.
  const standing =
    frameAt(plan.cameraFrames, time) ?? (share === 1 ? to : to.easing === 'cut' ? from : undefined)
  if (standing) return copyJson(standing.view)

  const tracking = mixBindings(from.view, to.view, share)
  if (!tracking) throw failure('这段镜头的绑定目标不同，请先选择已有镜头关键帧再录入')
  const reach = ({ view }: typeof from) => targetDistance(resolveViewTracking(view, resolve))
  // Distances of 2 and 6 at a share of 0.25 give 3; the floor keeps the target off the camera.
  const ahead = Math.max(0.01, mix(reach(from), reach(to), share))
  return withTracking(viewOfPose(cameraPoseAt(plan.cameraFrames, time, resolve), ahead), tracking)
}

/** A new framing that keeps the target distance and the bindings of the view that it replaces. */
export function rebindViewTracking(
  view: CameraView,
  recorded: CameraView,
  resolve?: TrackingResolver,
): CameraView {
  const { camera, controls } = copyJson(view)
  const ahead = Math.max(0.01, targetDistance(resolveViewTracking(recorded, resolve)))
  // The target must move before the bindings are held, because the `lookAt` offset is measured
  // from it.
  const target = along(camera.position, normalize(subtract(controls.target, camera.position)), ahead)
  const framed = { camera, controls: { target } }
  if (!recorded.camera.tracking) return framed
  if (!resolve) throw missingTarget()
  return withTracking(
    framed,
    mapBindings(recorded, (binding, kind) => holdBinding(framed, binding, kind, resolve)),
  )
}

function areAlike(a: unknown, b: unknown): boolean {
  if (typeof a === 'number' && typeof b === 'number') return Math.abs(a - b) < 1e-9
  if (!isRecord(a) || !isRecord(b)) return a === b
  // Keys of both sides count, so a field that only one has is compared with undefined.
  return Object.keys({ ...a, ...b }).every(key => areAlike(a[key], b[key]))
}

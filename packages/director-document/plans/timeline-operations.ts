/*
 * Edits a plan by running a batch of operations on one draft copy. Each request is parsed, which
 * fills its defaults, and goes to the handler for its action, which changes the draft in place.
 * Later operations therefore see the result of earlier ones, and a frame index means the position
 * in the list as it stands by then. After the last operation, turns get their extra keyframes and
 * the whole plan is validated; a throw at any point discards the draft.
 */
import { failure } from '#contracts/errors'
import { cameraPoseAt, cameraSegmentAt, mixRolls, viewOfPose } from '#director-document/camera/camera-pose'
import { sameCameraView } from '#director-document/camera/recording-views'
import { mixBindings, withTracking } from '#director-document/camera/tracking'
import { applyPosePreset, wholePose } from '#director-document/library/poses'
import { roundTo } from '#director-document/math/vectors'
import { copyJson, givenFields } from '#director-document/records'
import type { CameraFrame } from '#director-document/schema/camera'
import { animationOf, animationPlanSchema, type AnimationPlan } from '#director-document/schema/plan'
import type { DirectorScene } from '#director-document/schema/scene'
import { actorOf, assertWithinPlan, recordPoseFrame } from './pose-recording.ts'
import {
  timelineOperationSchema,
  type OperationOf,
  type TimelineOperation,
  type TimelineTarget,
} from './requests.ts'
import { frameAt, sameTime, sortByTime } from './segments.ts'
import {
  baseTrackFrame,
  findTrack,
  resolveTimelineTarget,
  sampleObjectState,
  sampleTrackFrame,
} from './track-sampling.ts'
import { expandTurnKeyframes } from './turns.ts'

/** Applies all operations in order, or fails. The plan given stays as it is. */
export function applyTimelineOperations(
  scene: DirectorScene,
  plan: AnimationPlan,
  batch: TimelineOperation[],
): AnimationPlan {
  // The handlers push, splice and assign on these lists and frames, so they need a copy of their
  // own.
  const draft = copyJson(animationOf(plan))
  for (const request of batch) {
    const operation = timelineOperationSchema.parse(request)
    // TypeScript can't tie the handler looked up to the matching member of the union, hence the
    // cast; both come from the same `action`.
    operations[operation.action](draft, operation as never, scene)
  }
  // The plan from before the batch serves as the base, so turns it already had aren't expanded
  // again. Expansion comes before the parse, so the added frames are validated too.
  return animationPlanSchema.parse(expandTurnKeyframes(draft, scene, plan))
}

/** Joints that the preset doesn't name go back to rest. */
export function recordPosePreset(
  scene: DirectorScene,
  plan: AnimationPlan,
  objectId: string,
  presetId: string,
  time: number,
) {
  // Written as a negation so that NaN is refused as well.
  if (!(time >= 0 && time <= plan.duration)) throw failure('姿势录帧时间必须位于当前方案时长内')
  const actor = actorOf(scene, objectId)
  // The preset is applied to the actor as the plan has it at this time, since `standing` overrides
  // the scene's position, pose and height. Rotation and scale bypass the preset and are recorded
  // as sampled.
  const { rotation, scale, ...standing } = sampleObjectState(scene, plan, objectId, time)
  const { position, pose, posePresetHeight } = applyPosePreset({ ...actor, ...standing }, presetId)
  return applyTimelineOperations(scene, plan, [
    {
      action: 'recordPose',
      objectId,
      time,
      position,
      rotation,
      scale,
      pose: wholePose(pose),
      posePresetHeight,
    },
  ])
}

export const fewestFrames = ({ kind }: TimelineTarget) => (kind === 'camera' ? 1 : 2)

/**
 * Mapped over every action, so an operation added to the schema doesn't compile until it has a
 * handler.
 */
type Operations = {
  [Action in TimelineOperation['action']]: (
    draft: AnimationPlan,
    operation: OperationOf<Action>,
    scene: DirectorScene,
  ) => void
}

const operations: Operations = {
  rename(draft, { name }) {
    draft.name = name
  },

  duration(draft, { duration, rescale }) {
    const ratio = duration / draft.duration
    const frames = [...draft.cameraFrames, ...draft.tracks.flatMap(({ frames }) => frames)]
    // From 4 to 6 seconds the ratio is 1.5, and a frame at 2 moves to 3. The `min` keeps rounding
    // from pushing the last frame past the end. Without `rescale`, a frame left beyond a shorter
    // duration makes the final parse fail, unless a later operation deals with it.
    if (rescale) for (const frame of frames) frame.time = Math.min(duration, roundTo(frame.time * ratio, 9))
    draft.duration = duration
  },

  recordCamera(draft, { time, view, easing }) {
    assertWithinPlan(draft, time)
    const frames = draft.cameraFrames
    const present = frameAt(frames, time)
    // An easing that isn't given comes from the frame already at this time, else from the last one
    // before it, else it is `smooth`.
    easing ??= (present ?? frames.findLast(frame => frame.time <= time))?.easing ?? 'smooth'
    if (!present) frames.push({ time, view, easing })
    else if (present.easing !== easing || !sameCameraView(present.view, view))
      Object.assign(present, { view, easing })
    sortByTime(frames)
  },

  recordPose: (draft, operation, scene) => recordPoseFrame(scene, draft, operation),

  addTrack(draft, { action, ...address }, scene) {
    if (findTrack(draft, address)) return
    const first = baseTrackFrame(scene, address)
    // Two equal frames, at 0 and at the end, hold the object as the scene has it. `action` was
    // taken out above so that it isn't stored in the track.
    draft.tracks.push({ ...address, frames: [first, { ...first, time: draft.duration }] })
  },

  removeTrack(draft, address, scene) {
    baseTrackFrame(scene, address) // refuses what can have no track
    // With no such track this is undefined, and the filter drops nothing.
    const removed = findTrack(draft, address)
    draft.tracks = draft.tracks.filter(track => track !== removed)
  },

  insert(draft, { target, time }, scene) {
    const lane = resolveTimelineTarget(draft, target)
    assertWithinPlan(draft, time)
    // A frame already at this time stays as it is; otherwise the new one takes the values sampled
    // from the lane.
    if (frameAt<{ time: number }>(lane.frames, time)) return
    if (lane.kind === 'camera') lane.frames.push(cameraFrameBetween(lane.frames, time))
    else lane.frames.push(sampleTrackFrame(scene, draft, target, time))
    sortByTime(lane.frames)
  },

  move(draft, { target, index, time }) {
    const { frames } = laneWithFrame(draft, target, index)
    // Moving the first frame to 0 passes and changes nothing.
    if (!index && time) throw failure('首帧必须保持在 0 秒')
    if (time > draft.duration || frames.some((frame, other) => other !== index && sameTime(frame.time, time)))
      throw failure('关键帧时间超出范围或与其他帧重复')
    frames[index]!.time = time
    // A frame may be moved past its neighbours, which changes the indexes that later operations in
    // the batch have to use.
    sortByTime(frames)
  },

  remove(draft, { target, index }) {
    const { frames } = laneWithFrame(draft, target, index)
    if (!index) throw failure('首帧必须保持在 0 秒')
    if (frames.length <= fewestFrames(target)) throw failure('请保留必要关键帧，或移除整条动作轨道')
    frames.splice(index, 1)
  },

  update(draft, { action, target, index, ...values }) {
    const { kind, frames } = laneWithFrame(draft, target, index)
    const { position, rotation, scale, view, easing } = values
    if (kind === 'camera' && (position || rotation || scale)) throw failure('镜头关键帧请修改取景参数')
    if (kind === 'object' && (view || easing)) throw failure('角色轨道不使用镜头过渡参数')
    if (target.joint && (position || scale)) throw failure('关节关键帧只修改旋转')
    // Fields not given are left out, as an undefined value would overwrite the stored one.
    Object.assign(frames[index]!, givenFields(values))
  },
}

function laneWithFrame(draft: AnimationPlan, target: TimelineTarget, index: number) {
  const lane = resolveTimelineTarget(draft, target)
  if (!lane.frames[index]) throw failure('关键帧已不存在，请重新选择')
  return lane
}

/** What the camera shows at a time, by the stored values of the frames around it. */
function cameraFrameBetween(frames: CameraFrame[], time: number): CameraFrame {
  const { to, share, ...segment } = cameraSegmentAt(frames, time)
  // Past the last frame both ends are that frame, so the binding before it has no influence.
  const from = time > to.time ? to : segment.from
  const view = viewOfPose(cameraPoseAt(frames, time))
  // Easing belongs to the transition into a frame, so the new frame takes that of the frame it
  // leads to.
  if (!from.view.camera.tracking && !to.view.camera.tracking) return { time, view, easing: to.easing }
  const tracking = mixBindings(from.view, to.view, share)
  if (!tracking) throw failure('这段镜头的绑定目标不同，请先选择独立机位')
  view.camera.roll = mixRolls(from.view, to.view, share)
  return { time, view: withTracking(view, tracking), easing: to.easing }
}

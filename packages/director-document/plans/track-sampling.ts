/*
 * Works out what an object or joint looks like at a given time of a plan. Where the plan has a
 * track, the two frames around the time are mixed; where it has none, the scene's own values hold.
 * Sampling a whole object combines both, choosing for the body and for each joint separately.
 * Objects and tracks that can't be found are refused with a failure when a target is resolved or a
 * base frame is built.
 */
import { failure } from '#contracts/errors'
import { mixRotations } from '#director-document/math/rotations'
import { copyVector, mix, mixVectors, vector } from '#director-document/math/vectors'
import { mannequinJoints, type MannequinJoint, type Pose } from '#director-document/schema/mannequin'
import type { AnimationPlan, Keyframe } from '#director-document/schema/plan'
import {
  findObject,
  isMannequin,
  rotationVector,
  scaleVector,
  type DirectorScene,
} from '#director-document/schema/scene'
import type { TimelineTarget } from './requests.ts'
import { segmentAt } from './segments.ts'

/** Without a joint, the whole object. */
export type TrackAddress = { objectId?: string; joint?: MannequinJoint }

/**
 * A whole object's track has no `joint`, so an address without one finds that track and not a
 * track of its joints.
 */
export const findTrack = ({ tracks }: Pick<AnimationPlan, 'tracks'>, { objectId, joint }: TrackAddress) =>
  tracks.find(track => track.objectId === objectId && track.joint === joint)

/** What a new track starts from: the object as the scene has it. */
export function baseTrackFrame(scene: DirectorScene, { objectId, joint }: TrackAddress): Keyframe {
  const object = findObject(scene, objectId)
  if (!object) throw failure('请先选择一个真实物体')
  if (joint && !isMannequin(object)) throw failure('只有人偶可以添加关节轨道')
  // Copied, so that edits to the frame don't reach the scene.
  if (joint) return { time: 0, rotation: copyVector(object.pose?.[joint] ?? vector()) }
  const { position, rotation, scale } = object
  return {
    time: 0,
    position: copyVector(position),
    rotation: rotationVector(rotation),
    scale: scaleVector(scale),
  }
}

/** The frames are the plan's own list. */
export function resolveTimelineTarget(plan: AnimationPlan, target: TimelineTarget) {
  if (target.kind === 'camera') {
    // A camera target that also names an object is refused, not silently read as the camera.
    if (target.objectId || target.joint) throw failure('镜头轨道不使用物体或关节 ID')
    return { kind: 'camera' as const, frames: plan.cameraFrames }
  }
  if (!target.objectId) throw failure('请选择动作轨道')
  const track = findTrack(plan, target)
  if (!track) throw failure('动作轨道已不存在，请重新选择')
  return { kind: 'object' as const, frames: track.frames, track }
}

export function sampleTrackFrame(
  scene: DirectorScene,
  plan: AnimationPlan,
  target: TimelineTarget,
  time: number,
): Keyframe {
  const lane = resolveTimelineTarget(plan, target)
  if (lane.kind === 'camera') throw failure('请选择动作轨道')
  // Position and scale are optional in a keyframe; a frame without them counts as having the
  // scene's.
  const base = baseTrackFrame(scene, target)
  const { from, to, share } = segmentAt(lane.frames, time)
  const rotation = mixRotations(from.rotation, to.rotation, share)
  if (target.joint) return { time, rotation }
  const between = (field: 'position' | 'scale') =>
    mixVectors(from[field] ?? base[field]!, to[field] ?? base[field]!, share)
  // Sampled separately, because the frames that note a height needn't be the two around this time.
  const posePresetHeight = posePresetHeightAt(scene, plan, lane.track.objectId, time)
  return { time, position: between('position'), posePresetHeight, rotation, scale: between('scale') }
}

/** Only bookkeeping: positions have this height in them already. */
export function posePresetHeightAt(
  scene: DirectorScene,
  plan: AnimationPlan,
  objectId: string,
  time: number,
) {
  const noted =
    findTrack(plan, { objectId })?.frames.filter(frame => frame.posePresetHeight !== undefined) ?? []
  const base = { time: 0, posePresetHeight: findObject(scene, objectId)?.posePresetHeight ?? 0 }
  // Unless a height is noted at 0, the scene's height starts the list, which also keeps it from
  // being empty. With 0 in the scene and 0.4 noted at 2 seconds, the result at 1 second is 0.2.
  const { from, to, share } = segmentAt(noted[0]?.time === 0 ? noted : [base, ...noted], time)
  return mix(from.posePresetHeight!, to.posePresetHeight!, share)
}

/** An object as a plan has it at a time; a mannequin with all its joints. */
export function sampleObjectState(scene: DirectorScene, plan: AnimationPlan, objectId: string, time: number) {
  const sample = (joint?: MannequinJoint) =>
    findTrack(plan, { objectId, joint })
      ? sampleTrackFrame(scene, plan, { kind: 'object', objectId, joint }, time)
      : baseTrackFrame(scene, { objectId, joint })
  const { position, rotation, scale } = sample()
  const pose = isMannequin(findObject(scene, objectId))
    ? (Object.fromEntries(mannequinJoints.map(joint => [joint, sample(joint).rotation])) as Pose)
    : undefined
  const posePresetHeight = posePresetHeightAt(scene, plan, objectId, time)
  // `pose` is left out entirely for other objects, so spreading the result over an object doesn't
  // set it to undefined.
  return { position: position!, rotation, scale: scale!, posePresetHeight, ...(pose && { pose }) }
}

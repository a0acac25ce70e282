/*
 * Records how a mannequin stands at one moment into the tracks of a plan, altering that plan in
 * place, so callers have to pass one they may change. What plays at that time is sampled first,
 * and the body and each joint are written only where they differ from it. A pose that changes the
 * body's height also shifts the later body keyframes.
 */
import { failure } from '#contracts/errors'
import { isTurn, sameOrientation } from '#director-document/math/rotations'
import { AXES, isNear, type Vector } from '#director-document/math/vectors'
import { mannequinJoints, type MannequinJoint } from '#director-document/schema/mannequin'
import type { AnimationPlan, Keyframe } from '#director-document/schema/plan'
import { findObject, isMannequin, type DirectorScene } from '#director-document/schema/scene'
import type { OperationOf } from './requests.ts'
import { frameAt, sortByTime } from './segments.ts'
import { baseTrackFrame, findTrack, posePresetHeightAt, sampleObjectState } from './track-sampling.ts'

/**
 * A keyframe exactly at the end is allowed.
 */
export function assertWithinPlan({ duration }: AnimationPlan, time: number) {
  if (time > duration) throw failure('关键帧不能超过方案时长')
}

export function actorOf(scene: DirectorScene, objectId: string) {
  const actor = findObject(scene, objectId)
  if (!actor || !isMannequin(actor)) throw failure('请先选择一个角色录帧')
  return actor
}

/** Writes into the plan given: a keyframe for the body and for each joint that differs from what plays there now. */
export function recordPoseFrame(
  scene: DirectorScene,
  plan: AnimationPlan,
  operation: OperationOf<'recordPose'>,
) {
  const { objectId, time, position, rotation, scale, pose } = operation
  const actor = actorOf(scene, objectId)
  assertWithinPlan(plan, time)
  // Sampled before anything is written, as every comparison below is against the plan as it
  // played.
  const now = sampleObjectState(scene, plan, objectId, time)
  // Reads the plan as it is when called, so the same frame can give another height after `write`.
  const heightAt = (frame: Keyframe) => posePresetHeightAt(scene, plan, objectId, frame.time)

  function write(frame: Keyframe, joint?: MannequinJoint) {
    const track = findTrack(plan, { objectId, joint })
    if (!track) {
      // The frame that holds the state until the end goes without the preset height.
      const { posePresetHeight, ...held } = frame
      const frames =
        time > 0
          ? [baseTrackFrame(scene, { objectId, joint }), frame]
          : [frame, { ...held, time: plan.duration }]
      plan.tracks.push({ objectId, ...(joint && { joint }), frames })
      return
    }
    const present = frameAt(track.frames, time)
    // A frame already there keeps its own time, and also the fields that the new one does not
    // bring.
    if (present) Object.assign(present, frame, { time: present.time })
    else track.frames.push(frame)
    sortByTime(track.frames)
  }

  // Without a height in the operation the one playing now goes on, and nothing counts as lowered.
  const { posePresetHeight = now.posePresetHeight } = operation
  const lowered = Math.abs(posePresetHeight - now.posePresetHeight) > 1e-6
  const later = lowered
    ? (findTrack(plan, { objectId })?.frames.filter(frame => frame.time > time + 1e-6) ?? [])
    : []
  // Has to be measured before `write`, which changes the heights that later frames take over.
  const oldHeights = later.map(heightAt)
  const stays =
    isNear(position, now.position, 1e-6) &&
    isNear(scale, now.scale, 1e-6) &&
    isSameRotation(now.rotation, rotation)
  // A new height needs a body keyframe even if the transform stays.
  if (lowered || !stays) write({ time, position, rotation, scale, ...(lowered && { posePresetHeight }) })
  // later keyframes stay on their floor in the new pose
  for (const [index, frame] of later.entries()) {
    const { x, y, z } = frame.position ?? actor.position
    // Shifts by the change only, so a frame's own height is kept: from standing to a height of
    // −0.43, Y 0 becomes −0.43 and Y 1 becomes 0.57.
    frame.position = { x, y: y + heightAt(frame) - oldHeights[index]!, z }
  }

  // Joints that the pose does not name are left as they play.
  for (const joint of mannequinJoints) {
    const turned = pose?.[joint]
    if (turned && !isSameRotation(now.pose![joint]!, turned)) write({ time, rotation: turned }, joint)
  }
}

/** A full turn is recorded although it ends as it began. */
const isSameRotation = (playing: Vector, recorded: Vector) =>
  !AXES.some(axis => isTurn(recorded[axis]) && Math.abs(playing[axis] - recorded[axis]) > 1e-9) &&
  sameOrientation(playing, recorded)

/*
 * Puts keyframes into large turns, so that playback between neighbours follows the whole turn.
 * Tracks whose rotations match the base plan's pass through; in the others, each gap next to a new
 * turn is split into even steps. Limits are checked per track while the steps are made, and for
 * the whole plan at the end.
 */
import { failure } from '#contracts/errors'
import { isTurn, radians, withLeastTilt, wrapAngle } from '#director-document/math/rotations'
import { along, AXES, byAxis, isNear, mix, mixVectors, vector } from '#director-document/math/vectors'
import {
  countKeyframes,
  MOST_PLAN_FRAMES,
  MOST_TRACK_FRAMES,
  type Keyframe,
  type PlanTrack,
} from '#director-document/schema/plan'
import {
  findObject,
  scaleVector,
  type DirectorScene,
  type SceneObject,
} from '#director-document/schema/scene'
import { findTrack } from './track-sampling.ts'

/**
 * Below 180 degrees, where the shorter way would change direction.
 */
const LARGEST_STEP = radians(170)

/**
 * Playback takes the shorter way between two keyframes, so a turn gets keyframes on its way. What the base plan had
 * already stays as it is.
 */
export function expandTurnKeyframes<Plan extends { tracks?: PlanTrack[] }>(
  plan: Plan,
  scene: DirectorScene,
  basePlan?: { tracks: PlanTrack[] },
): Plan {
  if (!plan.tracks) return plan
  const tracks = plan.tracks.map(track => {
    const known = (basePlan && findTrack(basePlan, track)?.frames) ?? []
    // Only rotations are compared, in order, so a track whose frames merely changed times is not
    // expanded.
    const unchanged =
      known.length === track.frames.length &&
      track.frames.every((frame, index) => turnAlike(frame, known[index]!))
    return unchanged
      ? track
      : { ...track, frames: expand(track.frames, known, findObject(scene, track.objectId)) }
  })
  if (countKeyframes(tracks) > MOST_PLAN_FRAMES)
    throw failure('转身所需关键帧超过方案上限，请减少零件或拆成多个方案')
  return { ...plan, tracks }
}

const turnAlike = (a: Keyframe, b: Keyframe) => isNear(a.rotation, b.rotation, 0)

function expand(frames: Keyframe[], known: Keyframe[], object?: SceneObject) {
  const isNewTurn = (frame: Keyframe) =>
    AXES.some(axis => isTurn(frame.rotation[axis])) &&
    !known.some(old => old.time === frame.time && turnAlike(old, frame))
  const expanded: Keyframe[] = []
  for (const [index, to] of frames.entries()) {
    const from = frames[index - 1]
    // What the track limit leaves after the frames already placed and those still to come, `to`
    // included.
    const room = MOST_TRACK_FRAMES - expanded.length - (frames.length - index)
    if (from && (isNewTurn(from) || isNewTurn(to))) expanded.push(...stepsBetween(from, to, room, object))
    expanded.push(to)
  }
  return expanded
}

function stepsBetween(from: Keyframe, to: Keyframe, room: number, object?: SceneObject) {
  const [begin, end] = [withLeastTilt(from.rotation), withLeastTilt(to.rotation)]
  const turn = byAxis(axis => {
    const [a, b] = [begin[axis], end[axis]]
    // An axis with a turn keeps its full difference; another one goes the shorter way round.
    return isTurn(a) || isTurn(b) ? b - a : wrapAngle(b - a)
  })
  // The axis amounts are summed, which can't underestimate the angle of a step. A difference of
  // 360° on y alone gives 360 / 170, rounded up to 3 steps, so two frames are added, at 120° and
  // 240°.
  const steps = Math.max(
    1,
    Math.ceil((Math.abs(turn.x) + Math.abs(turn.y) + Math.abs(turn.z)) / LARGEST_STEP),
  )
  if (steps - 1 > room) throw failure('转身所需关键帧超过轨道上限，请缩小转动角度或拆成多个方案')

  const base = { position: object?.position ?? vector(), scale: scaleVector(object?.scale) }
  const baseHeight = object?.posePresetHeight ?? 0
  return Array.from({ length: steps - 1 }, (_, index) => {
    const share = (index + 1) / steps
    const step: Keyframe = {
      time: mix(from.time, to.time, share),
      rotation: along(begin, turn, share),
    }
    // Frame times must strictly increase, and very close ends can round a step onto one of them.
    if (step.time <= from.time || step.time >= to.time) throw failure('转身关键帧时间过近，请增加动作时长')
    for (const field of ['position', 'scale'] as const)
      if (from[field] || to[field])
        step[field] = mixVectors(from[field] ?? base[field], to[field] ?? base[field], share)
    // A height is written as soon as either end has one; the other end then counts as the object's
    // own.
    if ((from.posePresetHeight ?? to.posePresetHeight) !== undefined)
      step.posePresetHeight = mix(
        from.posePresetHeight ?? baseHeight,
        to.posePresetHeight ?? baseHeight,
        share,
      )
    return step
  })
}

import { Quaternion } from 'three'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { quaternionOf } from '#director-document/math/rotations'
import { clamp, copyVector, mixVectors } from '#director-document/math/vectors'
import { segmentAt } from '#director-document/plans/segments'
import {
  animationOf,
  animationPlanSchema,
  type AnimationPlan,
  type PlanTrack,
} from '#director-document/schema/plan'
import { findObject, isMannequin } from '#director-document/schema/scene'
import { poseCameraAtTime } from './cameras.ts'
import { fitSunShadow } from './lighting.ts'
import type { DirectorStage } from './stage-types.ts'

/** A player holds nothing that would have to be freed, asks for no frame, and leaves objects in their last pose. */
export type PlanAnimationPlayer = {
  /** Poses objects and joints. What it shows depends on the time alone. */
  setTime(time: number): void
  /** Poses objects and joints, and the stage's camera after them. */
  setTimeAndCamera(time: number): void
}

/** What a keyframe leaves out is taken from the objects as they stand now. */
export function buildPlanAnimation(stage: DirectorStage, plan: AnimationPlan): PlanAnimationPlayer {
  const { duration, tracks, cameraFrames } = animationPlanSchema.parse(animationOf(plan))
  const players = tracks.map(track => trackPlayer(stage, track))

  function setTime(time: number) {
    if (!Number.isFinite(time)) throw failure('场景动画时间无效')
    for (const play of players) play(clamp(time, 0, duration))
    if (players.length) fitSunShadow(stage)
  }

  return {
    setTime,
    setTimeAndCamera(time) {
      setTime(time)
      poseCameraAtTime(stage.camera, cameraFrames, time)
    },
  }
}

function trackPlayer(stage: DirectorStage, { objectId, joint, frames }: PlanTrack) {
  const object = stage.objectOf(objectId)
  if (!object) throw failure(msg`场景中找不到动画物体：${objectId}`)
  if (joint && !isMannequin(findObject(stage.source, objectId)))
    throw failure(msg`只有人偶支持关节动画：${objectId}`)
  const node = joint ? object.getObjectByName(joint) : object
  if (!node) throw failure(msg`场景中找不到人偶关节：${joint}`)

  const fields = (['position', 'scale'] as const).filter(field => frames.some(frame => frame[field]))
  const keys = frames.map(
    ({ time, rotation, position = copyVector(node.position), scale = copyVector(node.scale) }) => {
      const { x, y, z, w } = quaternionOf(rotation)
      return { time, position, scale, orientation: new Quaternion(x, y, z, w) }
    },
  )
  return (time: number) => {
    const { from, to, share } = segmentAt(keys, time)
    node.quaternion.slerpQuaternions(from.orientation, to.orientation, share)
    for (const field of fields) node[field].copy(mixVectors(from[field], to[field], share))
  }
}

/*
 * Describes a stage animation as zod schemas: a name, a duration, tracks of keyframes for objects
 * or joints, and the camera's frames. The shape of the fields is checked by the schemas
 * themselves, and checkPlan adds the rules that hold between fields, for a plan as given and for a
 * stored one alike. animationOf goes the other way and drops what storage adds.
 */
import { z } from 'zod'
import { cameraFramesSchema, timesIncrease } from './camera.ts'
import { fieldNotes } from './field-notes.ts'
import { jointSchema, poseHeightSchema } from './mannequin.ts'
import { timeSchema, trimmedSchema, vectorSchema } from './values.ts'

export const MOST_TRACK_FRAMES = 120
export const MOST_PLAN_FRAMES = 2000
export const LONGEST_PLAN_NAME = 80

export const planNameSchema = trimmedSchema(LONGEST_PLAN_NAME)
export const durationSchema = z.number().min(0.2).max(300)

const keyframeSchema = z.strictObject({
  time: timeSchema,
  position: vectorSchema.optional(),
  posePresetHeight: poseHeightSchema.optional().describe(fieldNotes.keyframeHeight),
  rotation: vectorSchema.describe(fieldNotes.keyframeRotation),
  scale: vectorSchema.optional(),
})

export const planTrackSchema = z.strictObject({
  objectId: trimmedSchema(100),
  joint: jointSchema.optional().describe(fieldNotes.trackJoint),
  frames: z.array(keyframeSchema).min(2).max(MOST_TRACK_FRAMES),
})

/** A plan's fields without the rules between them. */
export const planFieldsSchema = z.strictObject({
  name: planNameSchema,
  duration: durationSchema,
  tracks: z.array(planTrackSchema).max(200),
  cameraFrames: cameraFramesSchema,
})

export const animationPlanSchema = planFieldsSchema.superRefine(checkPlan)

export const storedPlanSchema = planFieldsSchema
  .extend({
    id: z.string().min(1),
    /** The request it was made from. */
    instruction: z.string().optional(),
    source: z.enum(['camera', 'manual']).optional(),
    summary: z.string().optional(),
  })
  .superRefine(checkPlan)

export type Keyframe = z.infer<typeof keyframeSchema>
export type PlanTrack = z.infer<typeof planTrackSchema>
export type AnimationPlan = z.infer<typeof planFieldsSchema>
export type StoredPlan = z.infer<typeof storedPlanSchema>

/** What plays of a stored plan. */
export const animationOf = ({ name, duration, tracks, cameraFrames }: AnimationPlan): AnimationPlan => ({
  name,
  duration,
  tracks,
  cameraFrames,
})

function checkPlan({ duration, tracks, cameraFrames }: AnimationPlan, context: z.RefinementCtx) {
  const report = (message: string, ...path: PropertyKey[]) =>
    context.addIssue({ code: 'custom', message, path })
  // An empty list fails as well, since frames[0]?.time is then undefined. With a duration of 5,
  // the times 0, 2, 5 fit, while 1, 5 and 0, 6 don't.
  const fit = (frames: { time: number }[]) =>
    frames[0]?.time === 0 && frames.every(({ time }) => time <= duration)

  if (!fit(cameraFrames)) report('镜头时间必须从 0 开始，且不超过方案时长', 'cameraFrames')
  const lanes = new Set<string>()
  for (const [index, { objectId, joint, frames }] of tracks.entries()) {
    // JSON.stringify writes a missing joint as null, so ["a",null] and ["a","head"] are different
    // lanes: an object can move as a whole while its joints turn.
    const lane = JSON.stringify([objectId, joint])
    if (lanes.has(lane)) report('同一物体或关节只能有一条轨道', 'tracks', index, 'objectId')
    lanes.add(lane)
    // posePresetHeight is compared with undefined because 0 is a valid height that a plain truth
    // test would miss.
    if (joint && frames.some(frame => frame.position || frame.scale || frame.posePresetHeight !== undefined))
      report('关节动画仅填写 rotation，位置和缩放由骨架固定', 'tracks', index, 'frames')
    if (!fit(frames) || !timesIncrease(frames))
      report('关键帧时间必须从 0 开始、严格递增，且不超过场景时长', 'tracks', index, 'frames')
  }
  // The field rules alone would let through 200 tracks of 120 frames, which is 24,000 keyframes.
  // Camera frames are not counted here.
  if (countKeyframes(tracks) > MOST_PLAN_FRAMES) report('场景动画最多包含 2000 个关键帧', 'tracks')
}

export const countKeyframes = (tracks: PlanTrack[]) =>
  tracks.reduce((sum, { frames }) => sum + frames.length, 0)

/*
 * Defines what a camera view consists of and builds saved anchors and timed keyframes on it. Both
 * take over the same view fields, so a change to the view's limits applies to each of them. The
 * types are inferred from the schemas.
 */
import { z } from 'zod'
import { areDistinct, textSchema, timeSchema, trimmedSchema, vectorSchema } from './values.ts'

export const MOST_ANCHORS = 100
export const FOV_RANGE = { least: 10, most: 120 }

const trackingBindingSchema = z.strictObject({
  objectId: textSchema(100),
  point: z.enum(['root', 'center']),
  offset: vectorSchema,
})

/**
 * `near` ends at 10 and `far` begins at 20, so the near plane lies before the far one without a
 * separate check. Roll is in radians, half a turn either way.
 */
export const cameraViewSchema = z.strictObject({
  camera: z.strictObject({
    position: vectorSchema,
    tracking: z
      .strictObject({ follow: trackingBindingSchema.optional(), lookAt: trackingBindingSchema.optional() })
      .optional(),
    roll: z.number().min(-Math.PI).max(Math.PI).optional(),
    fov: z.number().min(FOV_RANGE.least).max(FOV_RANGE.most),
    near: z.number().min(0.01).max(10),
    far: z.number().min(20).max(10000),
  }),
  controls: z.strictObject({ target: vectorSchema }),
})

/** The one record that drops fields it doesn't know. */
export const cameraAnchorSchema = z.object({
  ...cameraViewSchema.shape,
  name: trimmedSchema(100).optional(),
  id: textSchema(100).default(() => crypto.randomUUID()),
  time: timeSchema.optional(),
})

/**
 * The check runs after defaults are filled, so generated IDs are compared too.
 */
export const cameraAnchorListSchema = z
  .array(cameraAnchorSchema)
  .max(MOST_ANCHORS)
  .refine(anchors => areDistinct(anchors.map(({ id }) => id)), '机位 ID 不能重复')

/** Of the transition into a frame. */
export const easingSchema = z.enum(['linear', 'smooth', 'cut'])
export const easingNames: Record<Easing, string> = { smooth: '平滑', linear: '匀速', cut: '切镜' }

/**
 * Equal times fail: 0, 1, 1 is refused. An empty list passes.
 */
export const timesIncrease = (frames: { time: number }[]) =>
  frames.every(({ time }, index) => !index || time > frames[index - 1]!.time)

/**
 * The start at 0 and the fit within the duration are checked by the plan's schema, as the frames
 * alone don't know the duration.
 */
export const cameraFramesSchema = z
  .array(z.strictObject({ time: timeSchema, view: cameraViewSchema, easing: easingSchema }))
  .min(1)
  .max(120)
  .refine(timesIncrease, '镜头时间必须递增')

export type TrackingBinding = z.infer<typeof trackingBindingSchema>
export type CameraView = z.infer<typeof cameraViewSchema>
export type Tracking = NonNullable<CameraView['camera']['tracking']>
export type CameraAnchor = z.infer<typeof cameraAnchorSchema>
export type CameraFrame = z.infer<typeof cameraFramesSchema>[number]
export type Easing = z.infer<typeof easingSchema>

/** The framing alone, of an anchor or of a scene's settings. */
export const viewOf = ({ camera, controls }: CameraView): CameraView => ({ camera, controls })

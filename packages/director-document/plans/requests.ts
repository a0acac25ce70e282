/*
 * Checks requests that change animation plans, using zod. An edit request carries a list of
 * timeline operations, told apart by their `action`, and refinements then rule out fields that
 * don't fit the request's own action. The inferred types at the end are what callers and the code
 * that applies operations share, so a new operation starts with an entry in the union.
 */
import { z } from 'zod'
import { cameraViewSchema, easingSchema } from '#director-document/schema/camera'
import { jointSchema, poseHeightSchema, poseSchema } from '#director-document/schema/mannequin'
import { durationSchema, planNameSchema } from '#director-document/schema/plan'
import { timeSchema as time, vectorSchema } from '#director-document/schema/values'

const id = z.string().min(1)
const track = { objectId: id, joint: jointSchema.optional() }
const transform = z.object({ position: vectorSchema, rotation: vectorSchema, scale: vectorSchema })

/** The camera's lane, or the track of an object or of one of its joints. */
const timelineTargetSchema = z.strictObject({
  kind: z.enum(['camera', 'object']),
  ...track,
  objectId: id.optional(),
})
const keyframe = { target: timelineTargetSchema, index: z.int().min(0).max(119) }

/**
 * Keeps `action` as a literal type, which the discriminated union needs to pick the one matching
 * shape. The object is strict, so a field of another operation is refused, not dropped.
 */
const operation = <Action extends string, Shape extends z.ZodRawShape>(action: Action, shape: Shape) =>
  z.strictObject({ action: z.literal(action), ...shape })

export const timelineOperationSchema = z.discriminatedUnion('action', [
  operation('duration', { duration: durationSchema, rescale: z.boolean().default(true) }),
  operation('recordCamera', { time, view: cameraViewSchema, easing: easingSchema.optional() }),
  operation('recordPose', {
    objectId: id,
    time,
    ...transform.shape,
    pose: poseSchema.optional(),
    posePresetHeight: poseHeightSchema.optional(),
  }),
  operation('rename', { name: planNameSchema }),
  operation('addTrack', track),
  operation('removeTrack', track),
  operation('insert', { target: timelineTargetSchema, time }),
  operation('move', { ...keyframe, time }),
  operation('remove', keyframe),
  operation('update', {
    ...keyframe,
    ...transform.partial().shape,
    view: cameraViewSchema.optional(),
    easing: easingSchema.optional(),
  }),
])

/**
 * `create` may give a name and a duration; `edit` must give operations instead, and the list can't
 * be empty because of `min(1)`.
 */
export const planEditSchema = z
  .strictObject({
    action: z.enum(['create', 'edit']),
    name: planNameSchema.optional(),
    duration: durationSchema.optional(),
    planId: id.optional(),
    operations: z.array(timelineOperationSchema).min(1).max(100).optional(),
  })
  .refine(({ action, operations }) => action !== 'edit' || operations, {
    path: ['operations'],
    message: 'edit 必须提供 operations',
  })
  .refine(
    ({ action, planId, operations }) => action !== 'create' || !(planId || operations),
    'create 不使用 planId 或 operations',
  )
  .refine(
    ({ action, name, duration }) => action !== 'edit' || !(name || duration),
    'edit 请通过 operations 修改名称和时长',
  )

/**
 * A name is required for `rename`, refused for `remove` and optional for `copy`.
 */
export const planManageSchema = z
  .strictObject({ action: z.enum(['copy', 'rename', 'remove']), planId: id, name: planNameSchema.optional() })
  .refine(({ action, name }) => action !== 'rename' || name, {
    path: ['name'],
    message: 'rename 必须提供 name',
  })
  .refine(({ action, name }) => action !== 'remove' || !name, 'remove 不使用 name')

export type TimelineTarget = z.infer<typeof timelineTargetSchema>
/**
 * The type before parsing, so `rescale` may be left out here; `OperationOf` is the type after it,
 * with the default filled in.
 */
export type TimelineOperation = z.input<typeof timelineOperationSchema>
export type OperationOf<Action> = Extract<z.output<typeof timelineOperationSchema>, { action: Action }>
export type PlanEditRequest = z.input<typeof planEditSchema>
export type PlanManageRequest = z.input<typeof planManageSchema>

/**
 * JSON keeps the two parts apart whatever characters an ID has: object "a" gives `["a",""]` and
 * its head `["a","head"]`. Neither can equal the plain word used for the camera.
 */
export const timelineTrackKey = ({ kind, objectId, joint }: TimelineTarget) =>
  kind === 'camera' ? 'camera' : JSON.stringify([objectId, joint ?? ''])

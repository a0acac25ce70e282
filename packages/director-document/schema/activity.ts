/*
 * Describes a run of the assistant with its tool traces, and the options for an inspection.
 * Defaults complete a sparse run record: an ID and an instruction are enough to get mode
 * `animation`, state `running` and no traces. The run and trace records drop unknown fields, while
 * the strict option objects refuse them.
 */
import { z } from 'zod'
import { shareSchema, textSchema, timeSchema, trimmedSchema } from './values.ts'

/** Whether the assistant works on the base scene, or on a new plan. */
export const directorModeSchema = z.enum(['scene', 'animation'])
export type DirectorMode = z.infer<typeof directorModeSchema>

const directorToolTraceSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  label: z.string(),
  status: z.enum(['running', 'success', 'error', 'interrupted']),
  target: z.string().optional(),
  details: z.array(z.string()).default([]),
  outcome: z.string().optional(),
  startedAt: z.number(),
  durationMs: z.number().min(0).optional(),
  outcomeUnknown: z.boolean().optional(),
})

/**
 * Slots are numbered from 1, so the first is not index 0.
 */
export const referenceSlotsSchema = z
  .array(
    z.object({ index: z.int().min(1).max(8), name: z.string(), kind: z.enum(['IMAGE', 'VIDEO', 'STRING']) }),
  )
  .max(8)

/** One run of the assistant. */
export const directorActivitySchema = z.object({
  id: z.string().min(1),
  instruction: z.string(),
  mode: directorModeSchema.default('animation'),
  state: z
    .enum(['running', 'stopping', 'applying', 'succeeded', 'failed', 'cancelled', 'interrupted'])
    .default('running'),
  referenceHistory: referenceSlotsSchema.optional(),
  status: z.string().optional(),
  error: z.string().optional(),
  summary: z.string().optional(),
  traces: z.array(directorToolTraceSchema).default([]),
})

export type DirectorToolTrace = z.infer<typeof directorToolTraceSchema>
export type DirectorActivity = z.infer<typeof directorActivitySchema>

/**
 * Stopping and applying still count as active; the other four states are ends of a run.
 */
export const isDirectorActivityActive = ({ state }: DirectorActivity) =>
  state === 'running' || state === 'stopping' || state === 'applying'

const objectIdsSchema = z.array(textSchema(100)).max(200)

/**
 * Only `maxOcclusion` has a default. The rest stay undefined when not given, so an expected count
 * of 0 differs from no expectation.
 */
export const inspectionOptionsSchema = z.strictObject({
  subjectObjectIds: objectIdsSchema.optional(),
  subjectSchedule: z
    .array(z.strictObject({ time: timeSchema, objectIds: objectIdsSchema }))
    .max(120)
    .optional(),
  expectedActorCount: z.int().min(0).max(200).optional(),
  maxOcclusion: shareSchema.default(0.8),
  groundedObjectIds: objectIdsSchema.optional(),
})
/**
 * The type after parsing, in which `maxOcclusion` is present.
 */
export type InspectionRequirements = z.infer<typeof inspectionOptionsSchema>

export const reasonSchema = z.strictObject({ reason: trimmedSchema(2000) })

/*
 * Describes a background job as stored and as requested, and the rules by which its state may
 * change. A job begins as a create request; the full record extends that with an id, a state,
 * progress, error fields and times, and the patch covers what may change afterwards. The
 * transition table drives both the check on a move and the test for an open job, so editing one of
 * its rows changes both answers.
 */
import { z } from 'zod'
import { textSchema } from '#director-document/schema/values'
import {
  directorNodeIdSchema,
  errorFields,
  freeRecordSchema,
  idempotencyKeySchema,
  idSchema,
} from './fields.ts'
import { momentSchema, revisionSchema, uuidSchema } from './fields.ts'

const stateSchema = z.enum([
  'queued',
  'running',
  'cancel_requested',
  'succeeded',
  'failed',
  'cancelled',
  'unknown',
])
export type DirectorJobState = z.infer<typeof stateSchema>

/** Where a job may go from each state, beside staying. "unknown": its window closed before it ended. */
const nextStates: Record<DirectorJobState, DirectorJobState[]> = {
  queued: ['running', 'cancel_requested', 'cancelled', 'unknown'],
  running: ['cancel_requested', 'succeeded', 'failed', 'cancelled', 'unknown'],
  cancel_requested: ['cancelled', 'failed', 'unknown'],
  succeeded: [],
  failed: [],
  cancelled: [],
  unknown: [],
}

/**
 * Staying put is accepted even for an ended job, so a repeated update passes; a move from
 * succeeded to running fails because that row is empty.
 */
export const canJobMove = (from: DirectorJobState, to: DirectorJobState) =>
  from === to || nextStates[from].includes(to)
/**
 * A state with an empty row counts as ended, so a new final state needs no change here.
 */
export const isJobOpen = ({ state }: DirectorJob) => nextStates[state].length > 0
/**
 * Failed, cancelled and unknown jobs qualify; a queued or running one has to end first.
 */
export const canRequeueJob = (job: DirectorJob) => !isJobOpen(job) && job.state !== 'succeeded'
export const isExportJob = ({ type }: DirectorJob) => type === 'image-export' || type === 'video-export'

const outputPathsSchema = z.array(textSchema(500)).max(32)

export const directorJobCreateSchema = z.strictObject({
  sessionId: idSchema,
  nodeId: directorNodeIdSchema,
  projectId: idSchema,
  type: z.enum(['inspect', 'thumbnail', 'image-export', 'video-export', 'agent-edit']),
  sourceRevision: revisionSchema,
  idempotencyKey: idempotencyKeySchema,
  parameters: freeRecordSchema.default({}),
  outputPaths: outputPathsSchema,
})

export const directorJobSchema = directorJobCreateSchema.extend({
  id: uuidSchema,
  state: stateSchema,
  progress: z.number().min(0).max(100),
  ...errorFields,
  createdAt: momentSchema,
  updatedAt: momentSchema,
})

/**
 * An empty patch passes. Unknown keys are dropped here, while the strict record schema rejects
 * them.
 */
export const directorJobPatchSchema = z
  .object({ state: stateSchema, progress: z.number(), ...errorFields, outputPaths: outputPathsSchema })
  .partial()

export type DirectorJobRequest = z.infer<typeof directorJobCreateSchema>
export type DirectorJob = z.infer<typeof directorJobSchema>
export type DirectorJobPatch = z.infer<typeof directorJobPatchSchema>

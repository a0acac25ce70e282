/*
 * Describes an open editor's session and the events sent about it. An event carries the whole
 * session and not a difference, so a receiver can replace its copy without merging.
 */
import { z } from 'zod'
import {
  directorNodeIdSchema,
  freeRecordSchema,
  idSchema,
  momentSchema,
  revisionSchema,
  uuidSchema,
} from './fields.ts'

/**
 * The state is open-ended: no particular keys are required of it here.
 */
const directorSessionStateSchema = freeRecordSchema

/** An editor that is open in some page. */
export const directorSessionSchema = z.strictObject({
  id: uuidSchema,
  userId: idSchema,
  projectId: idSchema,
  nodeId: directorNodeIdSchema,
  rendererSessionId: idSchema,
  sourceRevision: revisionSchema,
  /** Raised by every heartbeat. */
  revision: z.int().min(0),
  state: directorSessionStateSchema,
  status: z.enum(['open', 'closed', 'expired']),
  createdAt: momentSchema,
  updatedAt: momentSchema,
  closedAt: momentSchema.optional(),
})

export type DirectorSession = z.infer<typeof directorSessionSchema>
export type DirectorSessionEvent = {
  type: 'snapshot' | 'heartbeat' | 'closed' | 'expired'
  session: DirectorSession
}

/*
 * Defines the command that describes a document change and the receipt that answers it, and
 * creates commands ready to send. A command names the revision it was based on, and its receipt
 * tells whether it was accepted, replayed, in conflict or rejected.
 */
import { z } from 'zod'
import {
  directorNodeIdSchema,
  errorFields,
  freeRecordSchema,
  idempotencyKeySchema,
  idSchema,
} from './fields.ts'
import { momentSchema, revisionSchema, uuidSchema } from './fields.ts'

/** The code with which a command is refused whose document is no longer the stored one. */
export const DIRECTOR_REVISION_CONFLICT = 'DIRECTOR_REVISION_CONFLICT'

const directorActorSchema = z.enum(['user', 'agent', 'system'])
/**
 * `as const` keeps the literal names through the spread; without it the kind would widen to any
 * string.
 */
const directorCommandKindSchema = z.enum([
  ...(['scene.commit', 'stage.commit', 'plan.commit', 'camera.commit', 'asset.commit'] as const),
  ...(['history.undo', 'history.redo'] as const),
])

/** Describes one change of a document. */
export const directorCommandSchema = z.strictObject({
  id: uuidSchema,
  sessionId: idSchema,
  nodeId: directorNodeIdSchema,
  projectId: idSchema,
  actor: directorActorSchema,
  kind: directorCommandKindSchema,
  baseRevision: revisionSchema,
  payload: freeRecordSchema,
  createdAt: momentSchema,
  idempotencyKey: idempotencyKeySchema,
})

/** The receipt of a command. */
export const directorCommandResultSchema = z.strictObject({
  commandId: uuidSchema,
  status: z.enum(['accepted', 'replayed', 'conflict', 'rejected']),
  baseRevision: revisionSchema,
  revision: revisionSchema.optional(),
  ...errorFields,
})

export type DirectorCommand = z.infer<typeof directorCommandSchema>
export type DirectorCommandResult = z.infer<typeof directorCommandResultSchema>
/** A command without a receipt, and the revision that its receipt must report. */
export type PendingDirectorCommand = { command: DirectorCommand; resultRevision: string }

export function newDirectorCommand(
  fields: Omit<DirectorCommand, 'id' | 'createdAt' | 'idempotencyKey'> & { idempotencyKey?: string },
): DirectorCommand {
  const createdAt = new Date().toISOString()
  // The default key is new on each call, so a caller who repeats a command under the same key must
  // pass that key.
  const { idempotencyKey = [fields.sessionId, fields.nodeId, createdAt, crypto.randomUUID()].join(':') } =
    fields
  // The new id and time come after the spread and win over fields of the same name; invalid fields
  // throw.
  return directorCommandSchema.parse({ ...fields, id: crypto.randomUUID(), createdAt, idempotencyKey })
}

export function isDirectorCommandConflict(error: unknown) {
  const { status, message } = (error ?? {}) as { status?: unknown; message?: unknown }
  // A status of "409" as text counts too, and null or undefined as an error gives false.
  return Number(status) === 409 || /revision|并发|conflict/i.test(String(message ?? ''))
}

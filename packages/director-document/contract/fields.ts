/*
 * Holds the field rules that the contract's schemas share, so that ids, revisions and moments have
 * the same limits wherever they occur.
 */
import { z } from 'zod'
import { textSchema } from '#director-document/schema/values'

/** The revision of a file that doesn't exist yet. */
export const NEW_REVISION = 'new'

export const directorNodeIdSchema = z.string().regex(/^[A-Za-z0-9_-]{1,160}$/)
export const idSchema = textSchema(160)
export const uuidSchema = z.guid()
export const revisionSchema = textSchema(200)
/**
 * Takes UTC times ending in Z, as `toISOString` writes them.
 */
export const momentSchema = z.iso.datetime()
export const idempotencyKeySchema = z.string().min(8).max(200)
export const sha256Schema = z.string().regex(/^[0-9a-f]{64}$/)
export const freeRecordSchema = z.record(z.string(), z.unknown())
export const errorFields = {
  errorCode: textSchema(120).optional(),
  errorMessage: z.string().max(1000).optional(),
}

/*
 * Stores a JSON receipt for a director command in the node's journal folder, named by the
 * command's id. A committed entry ties the command and its result to a hash of the document as it
 * is afterwards, and is validated before it is written. A pending command goes to a folder of its
 * own by a write that is allowed to fail silently.
 */
import { z } from 'zod'
import { failure } from '#contracts/errors'
import { sha256 } from '#contracts/sha256'
import type { DirectorDocument } from '#director-document/schema/document'
import {
  directorCommandResultSchema,
  directorCommandSchema,
  type PendingDirectorCommand,
} from './commands.ts'
import { momentSchema, sha256Schema } from './fields.ts'
import { journalPath, pendingJournalPath } from './paths.ts'

const directorJournalEntrySchema = z.strictObject({
  schemaVersion: z.literal(1),
  command: directorCommandSchema,
  result: directorCommandResultSchema,
  documentHash: sha256Schema,
  committedAt: momentSchema,
})
export type DirectorJournalEntry = z.infer<typeof directorJournalEntrySchema>

/** Writes a project file that must have the revision named, and gives its new one. */
export type TextWriter = { writeText(path: string, text: string, revision: string | null): Promise<string> }

type JournalRequest = Pick<DirectorJournalEntry, 'command' | 'result'> & {
  files: TextWriter
  nodeId: string
  /** As it is after the command. */
  document: DirectorDocument
  committedAt?: string
}

export async function appendDirectorJournalEntry({
  files,
  nodeId,
  command,
  result,
  ...rest
}: JournalRequest) {
  // Hashing and parsing both come before the write, so a missing hash function or a malformed
  // entry throws and leaves no file behind.
  const entry = directorJournalEntrySchema.parse({
    schemaVersion: 1,
    command,
    result,
    documentHash: await hashDirectorDocument(rest.document),
    committedAt: rest.committedAt ?? new Date().toISOString(),
  })
  const path = journalPath(nodeId, command.id)
  // A new entry has no earlier revision to name, hence null.
  return { entry, path, revision: await files.writeText(path, JSON.stringify(entry), null) }
}

export async function writePendingDirectorCommand(
  files: TextWriter,
  nodeId: string,
  pending: PendingDirectorCommand,
) {
  // the document itself is stored; without this file it only lacks a receipt
  await files
    .writeText(pendingJournalPath(nodeId, pending.command.id), JSON.stringify(pending), null)
    .catch(() => {})
}

async function hashDirectorDocument(stored: DirectorDocument) {
  // Browsers leave crypto.subtle undefined outside a secure context, such as a page on plain http.
  if (!crypto.subtle) throw failure('当前运行时不支持导演文档哈希')
  // The hash covers the JSON text, so the same values with their keys in another order give
  // another hash.
  return sha256(JSON.stringify(stored))
}

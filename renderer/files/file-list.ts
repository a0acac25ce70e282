/*
 * Checks unknown values before they are used as file rows or revisions; one bad row or a repeated
 * path refuses the whole list.
 */
import { isRecord } from '#contracts/json'
import type { FileNames, PathRevision } from './file-client-types.ts'
import { isFilled } from './file-reply.ts'

/** A row of the server's list. */
export type ListedFile = FileNames & PathRevision & { mime: string; size: number }

/**
 * Rows are checked before their paths are compared, as reading `path` from a null row would throw.
 * An empty list passes.
 */
export function isFileList(value: unknown): value is ListedFile[] {
  return Array.isArray(value) && value.every(isListedFile) && hasDistinctPaths(value)
}

export function hasDistinctPaths(entries: readonly PathRevision[]) {
  return new Set(entries.map(({ path }) => path)).size === entries.length
}

export const isPathRevision = (value: unknown): value is PathRevision =>
  isRecord(value) && typeof value.path === 'string' && value.path !== '' && isFilled(value.revision)

/**
 * A missing `mime` becomes "undefined", which has no slash and fails; so does "text/plain;
 * charset=utf-8". Size 0 passes.
 */
const isListedFile = (value: unknown) =>
  isPathRevision(value) &&
  /^[\w.+-]+\/[\w.+-]+$/.test(String((value as ListedFile).mime)) &&
  Number.isSafeInteger((value as ListedFile).size) &&
  (value as ListedFile).size >= 0

/** The digest of a project's file list. */
export const isFilesRevision = (value: unknown): value is string =>
  typeof value === 'string' && /^[\da-f]{64}$/.test(value)

import { failure } from '#contracts/errors'
import { isWithin } from '#contracts/workspace/workspace-path'
import type { PathRevision } from './file-client-types.ts'
import { isPathRevision } from './file-list.ts'

type SeenFile = { path: string; revision?: string | null }

export const revisionOf = (entries: readonly SeenFile[], path: string) =>
  entries.find(entry => entry.path === path)?.revision ?? null

/** A file or folder as the user saw it: the server compares, and refuses when anything in it has changed. */
export function requireConfirmedRevisions(entries: readonly SeenFile[], root: string): PathRevision[] {
  const tree = entries.filter(({ path }) => isWithin(path, root))
  if (!tree.length || !tree.every(isPathRevision))
    throw failure('文件版本尚未确认，请刷新文件列表后重新操作', 409)
  return tree.map(({ path, revision }) => ({ path, revision }))
}

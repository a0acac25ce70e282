import { failure } from '#contracts/errors'
import { recordOf } from '#contracts/json'
import { isWithin } from './workspace-path.ts'

export const FOLDER_MIME = 'inode/directory'

export type TreeEntry = { path: string; mime: string; revision: string }

/**
 * Refuses to remove, move or copy a folder whose files are no longer those that the user saw when selecting it.
 * `entries` are the stored ones at the root and below it; `sourceEntries` is what the page saw.
 */
export function assertWorkspaceTreeSnapshot(
  root: string,
  entries: readonly TreeEntry[],
  { sourceEntries }: { sourceEntries?: unknown },
) {
  if (sourceEntries === undefined) {
    if (entries.some(entry => entry.path !== root || entry.mime === FOLDER_MIME))
      throw failure('目录缺少选中时的完整文件快照，请更新应用并重新选择后操作', 409)
    return
  }
  const seen = readSnapshot(root, sourceEntries)
  if (seen.size !== entries.length || entries.some(entry => seen.get(entry.path) !== entry.revision))
    throw failure('目录内文件已更新，操作未执行，请重新选择后操作', 409)
}

function readSnapshot(root: string, items: unknown) {
  const seen = new Map<string, string>()
  if (!Array.isArray(items)) throw failure('目录文件快照无效')
  for (const item of items) {
    const { path, revision } = recordOf(item)
    const valid = typeof path === 'string' && isWithin(path, root) && !seen.has(path)
    if (!valid || typeof revision !== 'string' || !revision.trim()) throw failure('目录文件快照无效')
    seen.set(path, revision)
  }
  return seen
}

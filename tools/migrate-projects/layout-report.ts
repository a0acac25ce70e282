// i18n-ignore-file: for the operator who moves a database
import { join } from 'node:path'
import { MIGRATION_COMMAND } from '#adapters/store/local-store'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { BLOB_DIRECTORY, isBlobHash } from '#workspace-core/contents/blob-store'
import { isFolder } from '#workspace-core/file-index'
import { mediaRoot, statusOf } from '#workspace-core/media-root'
import { tableColumns } from '#workspace-core/table-columns'
import { type IndexRow, indexRows, placesOf } from './row-places.ts'
import { countRows, detectProjectLayout } from './table-forms.ts'

export type LayoutReport = Awaited<ReturnType<typeof projectLayoutReport>>

/** Which form the tables have, and where the bytes of their rows are. Changes nothing. */
export async function projectLayoutReport(db: SqliteDatabase, { root = mediaRoot() } = {}) {
  const { layout } = await detectProjectLayout(db)
  // No columns means no such table, and counting its rows would fail; hence the 0 below.
  const state = await tableColumns(db, 'workspace_state')
  const rows = await indexRows(db)
  const found: Partial<Record<Whereabouts, IndexRow[]>> = {}
  // Groups the rows by where their bytes are. A group without rows is never made, which `count`
  // and `bytes` take as 0.
  for (const row of rows) (found[await whereabouts(root, row)] ??= []).push(row)
  const count = (where: Whereabouts) => found[where]?.length ?? 0
  const bytes = (where: Whereabouts) => (found[where] ?? []).reduce((sum, row) => sum + row.size, 0)
  // The figures needn't add up to `rows`, since a row that needs no file is counted there alone.
  // With 60 files and their folder moved, one blob and one content in its row, `rows` is 63,
  // `atNewOnly` 61 and `atBlob` 1.
  return {
    root,
    layout,
    hasProjectsTable: (await tableColumns(db, 'projects')).length > 0,
    hasProjectColumn: (await tableColumns(db, 'workspace_files')).includes('project_id'),
    hasWorkspaceStateProject: state.includes('project_id'),
    users: await countRows(db, 'users'),
    workspaceStateRows: state.length ? await countRows(db, 'workspace_state') : 0,
    rows: rows.length,
    atOldOnly: count('old'),
    atNewOnly: count('new'),
    atBoth: count('both'),
    atNeither: count('neither') + count('missingBlob'),
    bytesAtOldOnly: bytes('old'),
    bytesAtNewOnly: bytes('new'),
    atBlob: count('blob'),
    bytesAtBlob: bytes('blob'),
    missingBlob: count('missingBlob'),
    /** The rows behind `atNeither`. */
    lost: [...(found.neither ?? []), ...(found.missingBlob ?? [])],
  }
}

/** What the operator still has to do; null for nothing. */
export function layoutAdvice({ layout, atOldOnly, atBoth, atNeither }: LayoutReport) {
  // In the legacy layout the old place is the right one, so a high `atOldOnly` is no reason for
  // advice.
  if (layout === 'legacy') return null
  if (layout === 'mixed')
    return `工作区结构处于半迁移状态（workspace_files 和 workspace_state 一新一旧），服务端不会自己改；请把 ${MIGRATION_COMMAND} 跑完（继续迁移用 --apply，退回旧结构用 --rollback）`
  // Misplaced files come before lost ones: the advice on lost rows appears only once no row is
  // left at the old place.
  if (atOldOnly + atBoth)
    return `还有 ${atOldOnly + atBoth} 行工作区文件的字节不在项目布局（只在旧布局 ${atOldOnly} 行、两边都有 ${atBoth} 行），这些文件现在读不到；请把 ${MIGRATION_COMMAND} --apply 跑完再重启服务`
  return atNeither
    ? `有 ${atNeither} 行索引在磁盘上找不到字节，${MIGRATION_COMMAND} 会列出是哪几行，需要人工确认`
    : null
}

/**
 * "old" is the place without projects, "new" the one with them. "row" stands for a row that needs
 * nothing on disk.
 */
type Whereabouts = 'old' | 'new' | 'both' | 'neither' | 'blob' | 'missingBlob' | 'row'

/**
 * The order of the checks matters. Blobs and contents in rows are settled first, because their
 * `legacy` and `scoped` places say nothing about where the bytes are.
 */
async function whereabouts(root: string, row: IndexRow): Promise<Whereabouts> {
  // Throws for a path that leads out of its folder, which ends the whole report.
  const { userFolder, legacy, scoped } = placesOf(root, row)
  if (row.blob) {
    // The text becomes part of a path only if it has the form of a hash; otherwise the row counts
    // as a missing blob.
    const status = isBlobHash(row.blob)
      ? await statusOf(join(userFolder, BLOB_DIRECTORY, row.blob))
      : undefined
    return status?.isFile() ? 'blob' : 'missingBlob'
  }
  if (row.storage === 'db') return 'row'
  if (await statusOf(legacy)) return (await statusOf(scoped)) ? 'both' : 'old'
  if (await statusOf(scoped)) return 'new'
  return isFolder(row) ? 'row' : 'neither' // an empty one has no place of its own
}

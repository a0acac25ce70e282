/*
 * Answers questions about a project's files from their index rows and fetches the bytes from
 * wherever they lie: in the row, under the file's own name, or in a blob. Reading, copying and the
 * canvas check all go through `locate`, which turns a row into an entry with either bytes or a
 * disk path. Listing needs the rows alone and leaves out what the caller may not see. Snapshots of
 * the list are kept in memory and reused until the database connection has counted another change.
 */
import { hash } from 'node:crypto'
import { constants } from 'node:fs'
import { copyFile, readFile, writeFile } from 'node:fs/promises'
import { failure } from '#contracts/errors'
import { APP_FILES, mayBeCanvas, OUTPAINT_MASK } from '#contracts/workspace/project-layout'
import { hasCanvasHeader } from '#creative-core/canvas-document'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { FileContents } from './contents/file-contents.ts'
import type { FileIndex, FileRow } from './file-index.ts'
import type { FileScope } from './file-scope.ts'
import { isFolder } from './file-index.ts'
import type {
  LoadedWorkspaceFile,
  WorkspaceFileEntry,
  WorkspaceListEntry,
  WorkspaceListSnapshot,
} from './file-types.ts'
import { readWorkspaceRange } from './workspace-read.ts'

/** Everything that looks at files and changes none. */
export class FileReader {
  #index: FileIndex
  #contents: FileContents
  /**
   * One snapshot per key of project and provider access; a newer one replaces it.
   */
  #snapshots = new Map<string, { state: number; snapshot: WorkspaceListSnapshot }>()

  constructor(index: FileIndex, contents: FileContents) {
    this.#index = index
    this.#contents = contents
  }

  /**
   * The path is checked before the lookup, so an invalid or hidden one fails with its own error
   * and not as a missing file.
   */
  async row(scope: FileScope, path: string): Promise<FileRow> {
    const row = await this.#index.row(scope, this.#index.path(path))
    if (!row) throw failure('文件不存在', 404)
    return row
  }

  async locate(scope: FileScope, path: string): Promise<WorkspaceFileEntry> {
    const row = await this.row(scope, path)
    const { mime, revision, updated_at, blob } = row
    const entry = { project: scope.project, path, mime, revision, updated_at }
    // The empty buffer lets `read` return a folder without going to disk.
    if (isFolder(row)) return { ...entry, size: 0, storage: 'disk', diskPath: null, bytes: Buffer.alloc(0) }
    // The second query runs only for rows that still hold content. An empty buffer counts as
    // found, so an empty file stops here too.
    const bytes = row.inRow && (await this.#index.bytesInRow(scope, path))
    if (bytes) return { ...entry, size: bytes.length, storage: 'db', diskPath: null, bytes }
    const found = await this.#contents.find(scope, row)
    if (!found) {
      const place = `project=${scope.project} path=${path} blob=${blob ?? ''}`
      console.warn(`[workspace] 索引存在但磁盘文件缺失：${place}`)
      throw failure('文件不存在', 404)
    }
    const storage = blob ? { storage: 'blob' as const, blob } : { storage: 'disk' as const }
    // The size is the one found on disk, not the one in the row.
    return { ...entry, ...storage, size: found.size, diskPath: found.path, bytes: null }
  }

  async read(scope: FileScope, path: string): Promise<LoadedWorkspaceFile> {
    // Ends by returning or throwing, after three attempts at most. `locate` stands outside the
    // `try`, so its 404 is passed on at once.
    for (let attempt = 1; ; attempt++) {
      const entry = await this.locate(scope, path)
      try {
        return { ...entry, bytes: entry.bytes ?? (await readFile(entry.diskPath!)) }
      } catch (error) {
        // The file was replaced between the two steps; the next look finds the new one.
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || attempt === 3) throw error
      }
    }
  }

  /**
   * The name is checked first, which spares most files the read; the header has to show within the
   * limit of 4096.
   */
  async isCanvasFile(scope: FileScope, path: string) {
    if (!mayBeCanvas(path)) return false
    const { bytes } = await readWorkspaceRange(await this.locate(scope, path), { limit: 4096 })
    return hasCanvasHeader(bytes.toString('utf8'))
  }

  async copyTo(scope: FileScope, path: string, destination: string) {
    const file = await this.locate(scope, path)
    if (isFolder(file)) throw failure('文件不存在', 404)
    // The flag asks for a copy-on-write clone and falls back to a plain copy where the file system
    // has none. An existing destination is overwritten.
    if (file.diskPath) await copyFile(file.diskPath, destination, constants.COPYFILE_FICLONE)
    else await writeFile(destination, file.bytes!)
  }

  async list(scope: FileScope): Promise<WorkspaceListEntry[]> {
    const rows = await this.#index.rows(scope)
    return rows
      .filter(row => this.#index.isVisible(row.path))
      .map(({ path, mime, size, revision, updated_at }) => ({
        path,
        mime,
        size,
        revision,
        updatedAt: updated_at,
      }))
  }

  /** The list with its digest; the very same record again for as long as the database has not changed. */
  async snapshot(scope: FileScope): Promise<WorkspaceListSnapshot> {
    const { database, providerAccess } = this.#index
    const make = async () => {
      const entries = await this.list(scope)
      return { entries, filesRevision: filesRevision(scope, entries) }
    }
    // What a transaction sees may never come true.
    if (database.isTransaction()) return make()
    // Counts rows changed through this connection, so a write to another project or table also
    // makes the list be built anew. It must be read before the list: if a write raises 40 to 41
    // meanwhile, the snapshot is kept under 40 and the next call rebuilds it.
    const counted = await database.get<{ changes: number }>('SELECT total_changes() AS changes')
    const state = counted!.changes
    // The access belongs in the key, since the same project lists more files with it than without.
    const key = JSON.stringify([scope.project, providerAccess.granted()])
    const known = this.#snapshots.get(key)
    if (known?.state === state) return known.snapshot
    const snapshot = await make()
    this.#snapshots.set(key, { state, snapshot })
    return snapshot
  }

  /** Of what is the user's. */
  async fileCounts() {
    // GLOB's `*` also matches slashes, hence the pair of patterns: `agent/a.json` is left out,
    // `agent/x/a.json` counts. The arguments must keep the order of the placeholders, with one for
    // each entry of `APP_FILES`.
    const rows = await this.#index.database.all<{ project_id: string; files: number }>(
      `SELECT project_id, count(*) AS files FROM workspace_files
       WHERE user_id = ? AND mime <> 'inode/directory' AND NOT (original_name = ? AND lower(path) GLOB 'assets/*')
         AND NOT (path GLOB 'agent/*.json' AND path NOT GLOB 'agent/*/*')
         ${APP_FILES.map(() => 'AND lower(path) NOT GLOB ?').join(' ')}
       GROUP BY project_id`,
      LOCAL_USER,
      OUTPAINT_MASK,
      ...APP_FILES,
    )
    return new Map(rows.map(row => [row.project_id, row.files]))
  }
}

/** Changes whenever a file of the list appears, vanishes or gets another content. */
export function filesRevision({ project }: FileScope, entries: readonly WorkspaceListEntry[]) {
  // The order of the entries counts, so callers must pass them in a stable one, as `list` does by
  // path. A changed size or type alone does not alter the digest.
  const files = entries.map(entry => [entry.path, entry.revision])
  return hash('sha256', JSON.stringify([LOCAL_USER, project, files]))
}

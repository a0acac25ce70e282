import { failure } from '#contracts/errors'
import {
  isPluginFile,
  isPluginPath,
  isProtectedWorkspacePath,
  isWorkspacePath,
  protectedPathFailure,
} from '#contracts/workspace/workspace-path'
import { FOLDER_MIME } from '#contracts/workspace/workspace-tree'
import { projectNow } from '#runtime-core/http/request-project'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { AccessGrant } from './access-grant.ts'
import type { WorkspaceHooks } from './file-types.ts'
import { projectId } from './projects.ts'
import type { FileScope } from './file-scope.ts'

export type FileRow = {
  path: string
  mime: string
  revision: string
  updated_at: string
  size: number
  /** Null for folders, and for what an earlier version stored. */
  blob: string | null
  /** 1 where an earlier version left a file under its own name in the project's folder. */
  plain?: number
  /** 1 where an early version's content couldn't be moved out of its row yet. */
  inRow?: number
}

export const isFolder = (row: { mime: string }) => row.mime === FOLDER_MIME

/** No file system takes a longer name. */
const fitsDisk = (name: string) => Buffer.byteLength(name) <= 255

const COLUMNS = `path, mime, revision, updated_at, size, blob, bytes NOT NULL AS inRow,
  storage = 'disk' AND mime <> 'inode/directory' AS plain`
const IN_SCOPE = 'user_id = ? AND project_id = ?'
/** "0" follows "/", so this is exactly what lies below a folder, read from the primary key. */
const IN_TREE = `${IN_SCOPE} AND (path = ? OR (path > ? || '/' AND path < ? || '0'))`

/** The table that says which files there are. */
export class FileIndex {
  readonly database: SqliteDatabase
  readonly hooks: WorkspaceHooks
  readonly providerAccess = new AccessGrant()
  readonly pluginAccess = new AccessGrant()

  constructor(database: SqliteDatabase, hooks: WorkspaceHooks) {
    this.database = database
    this.hooks = hooks
  }

  /** The project that is meant, once the host allows it. */
  async scope(project?: string): Promise<FileScope> {
    const id = projectId(project || projectNow())
    await this.hooks.projectAccess?.(id)
    return { project: id }
  }

  path(path: unknown): string {
    if (!isWorkspacePath(path)) throw failure('文件路径无效')
    if (!path.split('/').every(fitsDisk)) throw failure('名称太长，请缩短')
    this.assertVisible(path)
    return path
  }

  /** The providers' settings hold the user's keys. */
  isVisible(path: string) {
    return !isProtectedWorkspacePath(path) || this.providerAccess.granted()
  }

  assertVisible(path: string) {
    if (!this.isVisible(path)) throw failure('供应商密钥请在设置中管理', 403)
  }

  /**
   * What arrives among the plug-ins runs with all rights of the page: only installing puts anything there. But a
   * canvas that a user keeps there from earlier on can still be saved.
   */
  async #assertMayArrive(scope: FileScope, path: string) {
    if (!isPluginPath(path) || this.pluginAccess.granted()) return
    if (isPluginFile(path) || !(await this.row(scope, path))) throw protectedPathFailure()
  }

  row({ project }: FileScope, path: string) {
    return this.database.get<FileRow>(
      `SELECT ${COLUMNS} FROM workspace_files WHERE ${IN_SCOPE} AND path = ?`,
      LOCAL_USER,
      project,
      path,
    )
  }

  async bytesInRow({ project }: FileScope, path: string) {
    const sql = `SELECT bytes FROM workspace_files WHERE ${IN_SCOPE} AND path = ?`
    const row = await this.database.get<{ bytes: Uint8Array | null }>(sql, LOCAL_USER, project, path)
    return row?.bytes ? Buffer.from(row.bytes) : undefined
  }

  rows({ project }: FileScope) {
    const sql = `SELECT ${COLUMNS} FROM workspace_files WHERE ${IN_SCOPE} ORDER BY path`
    return this.database.all<FileRow>(sql, LOCAL_USER, project)
  }

  /** The row at the path and all below it, in path order. Their caller must be allowed to touch each of them. */
  async tree({ project }: FileScope, path: string) {
    const sql = `SELECT ${COLUMNS} FROM workspace_files WHERE ${IN_TREE} ORDER BY path`
    const rows = await this.database.all<FileRow>(sql, LOCAL_USER, project, path, path, path)
    for (const row of rows) this.assertVisible(row.path)
    return rows
  }

  /** What lies at a path, below it or above, whatever the case of its letters. */
  around({ project }: FileScope, path: string) {
    const above = path.split('/').map((_, depth, names) => names.slice(0, depth + 1).join('/'))
    const select = `SELECT path, mime FROM workspace_files WHERE ${IN_SCOPE} AND lower(path)`
    // the database folds only Latin letters without accents; two searches: joined by OR they would go through the whole project
    const sql = `${select} IN (${above.map(() => 'lower(?)').join()}) UNION ALL ${select} > lower(?) AND lower(path) < lower(?)`
    const scope = [LOCAL_USER, project]
    const args = [...scope, ...above, ...scope, `${path}/`, `${path}0`]
    return this.database.all<Pick<FileRow, 'path' | 'mime'>>(sql, ...args)
  }

  async put(scope: FileScope, row: Omit<FileRow, 'updated_at'>) {
    await this.#assertMayArrive(scope, row.path)
    await this.database.run(
      `INSERT INTO workspace_files (user_id, project_id, path, mime, revision, updated_at, storage, size, blob)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET mime = excluded.mime, bytes = NULL, revision = excluded.revision,
         updated_at = excluded.updated_at, storage = excluded.storage, size = excluded.size, blob = excluded.blob`,
      LOCAL_USER,
      scope.project,
      row.path,
      row.mime,
      row.revision,
      new Date().toISOString(),
      row.blob ? 'blob' : 'disk',
      row.size,
      row.blob,
    )
  }

  /** Gives a row another path; its names and tags go with it. */
  async move(scope: FileScope, from: string, row: Omit<FileRow, 'updated_at'>) {
    await this.#assertMayArrive(scope, row.path)
    await this.database.run(
      `UPDATE workspace_files SET bytes = NULL, path = ?, revision = ?, updated_at = ?, storage = ?, size = ?, blob = ?
       WHERE ${IN_SCOPE} AND path = ?`,
      row.path,
      row.revision,
      new Date().toISOString(),
      row.blob ? 'blob' : 'disk',
      row.size,
      row.blob,
      LOCAL_USER,
      scope.project,
      from,
    )
  }

  async remove({ project }: FileScope, paths: Iterable<string>) {
    await this.database.run(
      `DELETE FROM workspace_files WHERE ${IN_SCOPE} AND path IN (SELECT value FROM json_each(?))`,
      LOCAL_USER,
      project,
      JSON.stringify([...paths]),
    )
  }
}

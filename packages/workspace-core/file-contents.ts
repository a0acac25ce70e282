import { link, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { failure, messageOf } from '#contracts/errors'
import { flushFolder } from '#runtime-core/atomic-file'
import { LOCAL_USER } from '#runtime-core/local-user'
import { BlobStore } from './blob-store.ts'
import type { FileIndex, FileRow } from './file-index.ts'
import type { FileScope } from './file-scope.ts'
import { inParallel } from './in-parallel.ts'
import { ensureMediaDirectory, filesRoot, statusOf } from './media-root.ts'
import { ProjectFolders } from './project-folders.ts'
import type { StagedFile } from './streamed-media.ts'

type Freed = Pick<FileRow, 'path' | 'blob'>

/**
 * The bytes behind the index. The first content of a written text lies in the project's folder under its own name; later
 * ones and all that is streamed are blobs: nothing is ever rewritten in place, so a reader and a failed change both keep what they had.
 */
export class FileContents {
  readonly blobs: BlobStore
  readonly folders: ProjectFolders
  #index: FileIndex

  constructor(index: FileIndex) {
    this.#index = index
    this.blobs = new BlobStore(index.database)
    this.folders = new ProjectFolders(index)
  }

  /** Puts a staged content where its row will look for it: null for its own name on disk, else its hash. */
  async place(scope: FileScope, path: string, content: StagedFile, asBlob: boolean) {
    await this.folders.assertProject(scope)
    if (!asBlob && (await this.#placeOnDisk(scope, path, content))) return null
    await this.blobs.adopt([content])
    return content.sha256
  }

  async placeFolder(scope: FileScope, path: string) {
    await this.folders.assertProject(scope)
    const folder = await this.folders.file(scope, path, { create: true })
    const present = await statusOf(folder)
    if (present && !present.isDirectory()) throw failure('目标路径已是文件，请选择其他目录名', 409)
    await ensureMediaDirectory(folder)
  }

  /** Where a row's bytes are; undefined when they are gone. */
  async find(scope: FileScope, row: FileRow) {
    const path = row.blob ? this.blobs.path(row.blob) : await this.folders.file(scope, row.path)
    const status = await statusOf(path)
    return status?.isFile() ? { path, size: status.size } : undefined
  }

  /** Frees what replaced or removed rows named: after the commit, and only what no row names by then. */
  async release(scope: FileScope, rows: readonly Freed[]) {
    const { database } = this.#index
    if (!rows.length) return
    if (database.isTransaction()) database.afterCommit(() => this.#free(scope, rows))
    else await this.#free(scope, rows)
  }

  /** Like `release` for a whole project; its folder disappears at once and is then emptied at leisure. */
  async releaseProject(scope: FileScope, rows: readonly Freed[]) {
    const { database } = this.#index
    const remaining = 'SELECT 1 FROM projects WHERE user_id = ? AND id = ?'
    database.afterCommit(async () => {
      const removed = join(filesRoot(), `_removed-${crypto.randomUUID()}`)
      try {
        await database.transaction(async () => {
          if (await database.get(remaining, LOCAL_USER, scope.project)) return
          if (await statusOf(this.folders.root(scope))) await rename(this.folders.root(scope), removed)
        })
        await rm(removed, { recursive: true, force: true })
      } catch (error) {
        logLeftover(scope, removed, error)
      }
      const blobs = rows.filter(row => row.blob)
      await this.#free(scope, blobs)
    })
  }

  async #placeOnDisk(scope: FileScope, path: string, content: StagedFile) {
    const file = await this.folders.file(scope, path, { create: true })
    const present = await statusOf(file)
    if (present && !present.isFile()) throw failure('目标路径不是普通文件，请选择其他文件名', 409)
    if (present) return false // left by a write that failed
    try {
      await link(content.path, file)
    } catch {
      return false // no links here, or somebody was faster: a blob always works
    }
    await flushFolder(dirname(file))
    return true
  }

  async #free(scope: FileScope, rows: readonly Freed[]) {
    const emptied = new Set<string>()
    await inParallel(rows, async ({ path, blob }) => {
      try {
        if (blob) await this.blobs.release(blob)
        else emptied.add(await this.#freeDiskFile(scope, path))
      } catch (error) {
        logLeftover(scope, path, error)
      }
    })
    for (const folder of emptied) await this.folders.prune(scope, folder)
  }

  /** The folder that may be empty now. */
  async #freeDiskFile(scope: FileScope, path: string) {
    const file = await this.folders.file(scope, path)
    return this.#index.database.transaction(async () => {
      const row = await this.#index.row(scope, path)
      if (row && !row.blob) return dirname(file)
      const status = await statusOf(file)
      if (status?.isDirectory()) return file
      if (status) await rm(file)
      return dirname(file)
    })
  }
}

/** The change itself stands; the next sweep finds what stayed behind. */
function logLeftover({ project }: FileScope, path: string, error: unknown) {
  const place = `project=${project} path=${path}`
  console.warn(`[workspace] 删除磁盘文件失败，留给对账回收：${place} ${messageOf(error)}`)
}

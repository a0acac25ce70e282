import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { messageOf } from '#contracts/errors'
import type { FileIndex, FileRow } from '#workspace-core/file-index'
import type { FileScope } from '#workspace-core/file-scope'
import { inParallel } from '#workspace-core/in-parallel'
import { statusOf } from '#workspace-core/media-root'
import { ProjectFolders } from '#workspace-core/project-folders'
import { BlobStore } from './blob-store.ts'

type Freed = Pick<FileRow, 'path' | 'blob' | 'plain'>

/**
 * The bytes behind the index: blobs, which are never rewritten in place, so a reader and a failed change both keep
 * what they had. What an earlier version stored under its own name is read as well, until `storePlainFiles` has come to it.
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

  /** Where a row's bytes are; undefined when they are gone. */
  async find(scope: FileScope, row: FileRow) {
    if (row.blob) return this.blobs.find(row.blob)
    const path = await this.folders.file(scope, row.path)
    const status = await statusOf(path)
    return status?.isFile() ? { path, size: status.size } : undefined
  }

  /** Frees what replaced or removed rows named: after the commit, and only what no row names by then. */
  async release(scope: FileScope, rows: readonly Freed[], fate?: 'replaced') {
    const { database } = this.#index
    const blobs = new Set(rows.flatMap(({ blob }) => blob ?? []))
    const plain = rows.filter(row => row.plain)
    const free = async () => {
      await this.blobs.release([...blobs], fate).catch(error => logLeftover(scope, rows[0]!.path, error))
      await inParallel(plain, ({ path }) =>
        this.#freePlain(scope, path).catch(error => logLeftover(scope, path, error)),
      )
    }
    if (database.isTransaction()) database.afterCommit(free)
    else await free()
  }

  async #freePlain(scope: FileScope, path: string) {
    const file = await this.folders.file(scope, path)
    await rm(file, { force: true })
    await this.folders.prune(dirname(file))
  }
}

/** The change itself stands; the next sweep finds what stayed behind. */
function logLeftover({ project }: FileScope, path: string, error: unknown) {
  const place = `project=${project} path=${path}`
  console.warn(`[workspace] 删除磁盘文件失败，留给对账回收：${place} ${messageOf(error)}`)
}

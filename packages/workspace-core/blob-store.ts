import { mkdir, readdir, rename, rm, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { failure, messageOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { flushFolder } from '#runtime-core/atomic-file'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { inParallel } from './in-parallel.ts'
import { ensureMediaDirectory, filesRoot, statusOf } from './media-root.ts'
import { STAGED_FILE, Staging } from './staging.ts'
import type { StagedFile } from './streamed-media.ts'

/** How long a content that no file names is kept: a reader may just have looked up its place. */
export const BLOB_GC_GRACE_MS = 5 * 60_000

export const BLOB_DIRECTORY = '_blobs'

export function isBlobHash(text: unknown): text is string {
  return typeof text === 'string' && /^[\da-f]{64}$/.test(text)
}

/**
 * Contents by their SHA-256: equal contents are stored once, and any number of files share them.
 */
export class BlobStore {
  #database: SqliteDatabase

  constructor(database: SqliteDatabase) {
    this.#database = database
  }

  path(hash: string) {
    if (!isBlobHash(hash)) throw new Error('blob 哈希无效')
    return join(blobDirectory(), hash)
  }

  async stat(hash: string) {
    const status = isBlobHash(hash) ? await statusOf(this.path(hash)) : undefined
    return status?.isFile() ? status : undefined
  }

  async staging() {
    return new Staging(await ensureMediaDirectory(blobDirectory()))
  }

  /** Gives staged contents their names; in the transaction whose rows name them, so that no clean-up runs between. */
  async adopt(contents: Iterable<StagedFile>) {
    await inParallel(contents, async ({ path, size, sha256 }) => {
      const blob = this.path(sha256)
      const present = await statusOf(blob)
      // what no file names may have been changed since, through its second name in the system's trash
      if (!present || !(await this.#isNamed(sha256))) await rename(path, blob)
      else if (present.isFile() && present.size === size) await utimes(blob, new Date(), new Date())
      else throw failure(msg`blob 已存在但长度不符：${blob}（${present.size} / ${size}）`, 500)
    })
    await flushFolder(blobDirectory())
  }

  /** Removes a content that no file names any more, unless it is younger than the grace period. */
  release(hash: string) {
    return this.#ifUnnamed(hash, rm)
  }

  /**
   * Moves every content that no file names into the folder `kept`, since a database that has lost its last changes
   * names too few. Removes what interrupted writes left behind.
   */
  async sweep(kept: string) {
    const folder = blobDirectory()
    for (const name of await readdir(folder).catch(() => [])) {
      const setAside = async (path: string) => {
        await mkdir(kept, { recursive: true, mode: 0o700 })
        await rename(path, join(kept, name))
      }
      try {
        if (isBlobHash(name)) await this.#ifUnnamed(name, setAside)
        else if (STAGED_FILE.test(name)) await removeStale(join(folder, name))
      } catch (error) {
        console.warn('[blob] 删除失败，留给对账回收：', join(folder, name), messageOf(error))
      }
    }
  }

  #ifUnnamed(hash: string, takeAway: (path: string) => Promise<void>) {
    return this.#database.transaction(async () => {
      if (await this.#isNamed(hash)) return
      const status = await this.stat(hash)
      if (status && Date.now() - status.mtimeMs >= BLOB_GC_GRACE_MS) await takeAway(this.path(hash))
    })
  }

  async #isNamed(hash: string) {
    const named = 'SELECT 1 FROM workspace_files WHERE blob = ? AND user_id = ? LIMIT 1'
    return Boolean(await this.#database.get(named, hash, LOCAL_USER))
  }
}

/** What another process left is older than this one; nothing here waits a day for its transaction. */
async function removeStale(path: string) {
  const status = await statusOf(path)
  const oldest = Math.max(performance.timeOrigin, Date.now() - 24 * 3_600_000)
  if (status && status.ctimeMs < oldest) await rm(path, { force: true })
}

const blobDirectory = () => join(filesRoot(), BLOB_DIRECTORY)

import { readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '#contracts/errors'
import { flushFolder } from '#runtime-core/atomic-file'
import { LOCAL_USER } from '#runtime-core/local-user'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { inParallel } from '#workspace-core/in-parallel'
import { ensureMediaDirectory, filesRoot, statusOf } from '#workspace-core/media-root'
import { boundKeptContents, setAside, takeBack } from './kept-contents.ts'
import { STAGED_FILE, Staging } from './staging.ts'
import type { StagedFile } from './streamed-media.ts'

/** How long a content that no file names stays in its place: a reader may just have looked it up. */
const BLOB_GC_GRACE_MS = 5 * 60_000

/** Stands beside a content that the app itself has let go of, until the grace is over. */
const FREED = '.freed'

/** Others wait for the database meanwhile. */
const RELEASED_AT_ONCE = 200

export const BLOB_DIRECTORY = '_blobs'

/** Why no file names a content: what it was for was removed or replaced, or nobody knows. */
type Fate = 'removed' | 'replaced' | 'unknown'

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

  /** Also finds what was set aside: the database may have come back in an earlier state. */
  async find(hash: string) {
    const path = this.path(hash)
    const status = (await statusOf(path)) ?? ((await takeBack(hash, path)) ? await statusOf(path) : undefined)
    return status?.isFile() ? { path, size: status.size } : undefined
  }

  async staging() {
    return new Staging(await ensureMediaDirectory(blobDirectory()))
  }

  /**
   * Gives staged contents their names; in the transaction whose rows name them, so that no clean-up runs between. They
   * take the place of what lies there, which may have been damaged since.
   */
  async adopt(contents: Iterable<StagedFile>) {
    await inParallel(contents, async ({ path, size, sha256 }) => {
      const blob = this.path(sha256)
      await rename(path, blob).catch(async error => {
        // some systems replace no file that somebody reads
        if ((await statusOf(blob))?.size !== size) throw error
        await utimes(blob, new Date(), new Date())
      })
    })
    await flushFolder(blobDirectory())
  }

  /** Removes those of the contents that no file names any more. What was replaced is set aside. */
  async release(hashes: readonly string[], fate: Fate = 'removed') {
    for (let at = 0; at < hashes.length; at += RELEASED_AT_ONCE) {
      const some = hashes.slice(at, at + RELEASED_AT_ONCE)
      await this.#database.transaction(async () => {
        const named = await this.#namedAmong(some)
        const unnamed = some.filter(hash => !named.has(hash))
        await inParallel(unnamed, hash => this.#takeAway(hash, fate))
      })
    }
  }

  /**
   * Sets aside every content that no file names, since a database that has lost its last changes names too few.
   * Removes what interrupted writes left behind.
   */
  async sweep() {
    const folder = blobDirectory()
    const names = await readdir(folder).catch(() => [])
    await this.release(names.filter(isBlobHash), 'unknown')
    await this.#separate(names.filter(isBlobHash))
    for (const name of names)
      if (STAGED_FILE.test(name)) await removeStale(join(folder, name)).catch(logLeftover(join(folder, name)))
    await boundKeptContents()
  }

  /** Sets aside what the app let go of too soon for its readers, and bounds what is kept of such contents. */
  async sweepReplaced() {
    const names = await readdir(blobDirectory()).catch(() => [])
    const freed = names.filter(name => name.endsWith(FREED)).map(name => name.slice(0, -FREED.length))
    await this.release(freed.filter(isBlobHash), 'unknown')
    await boundKeptContents()
  }

  async #namedAmong(hashes: readonly string[]) {
    const rows = await this.#database.all<{ blob: string }>(
      'SELECT DISTINCT blob FROM workspace_files WHERE user_id = ? AND blob IN (SELECT value FROM json_each(?))',
      LOCAL_USER,
      JSON.stringify(hashes),
    )
    return new Set(rows.map(row => row.blob))
  }

  /**
   * A removal that didn't come about may have left second names in the system's trash, where the user can change what
   * bears them.
   */
  async #separate(hashes: readonly string[]) {
    await using staging = await this.staging()
    for (const hash of await this.#namedAmong(hashes)) {
      const path = this.path(hash)
      const isShared = ((await statusOf(path))?.nlink ?? 1) > 1
      const copy = async () => rename((await staging.copy(path)).path, path)
      if (isShared) await copy().catch(logLeftover(path))
    }
  }

  async #takeAway(hash: string, fate: Fate) {
    const path = this.path(hash)
    const status = await statusOf(path)
    if (!status?.isFile()) return
    const mark = path + FREED
    if (Date.now() - status.mtimeMs < BLOB_GC_GRACE_MS) {
      if (fate !== 'unknown') await writeFile(mark, String(status.ino)).catch(logLeftover(mark))
      return
    }
    // a content that came back since then is another file
    const isFreed = async () => (await readFile(mark, 'utf8').catch(() => '')) === String(status.ino)
    const isKnown = fate !== 'unknown' || (await isFreed())
    // room is kept for what was replaced last, however old it was by then
    if (fate === 'replaced') await utimes(path, new Date(), new Date()).catch(logLeftover(path))
    const away = fate === 'removed' ? rm(path) : setAside(path, hash, isKnown ? 'replaced' : 'unknown')
    await away.then(() => rm(mark, { force: true })).catch(logLeftover(path))
  }
}

/** The next sweep finds what stayed behind. */
const logLeftover = (path: string) => (error: unknown) =>
  console.warn('[blob] 删除失败，留给对账回收：', path, messageOf(error))

/** What another process left is older than this one; nothing here waits a day for its transaction. */
async function removeStale(path: string) {
  const status = await statusOf(path)
  const oldest = Math.max(performance.timeOrigin, Date.now() - 24 * 3_600_000)
  if (status && status.ctimeMs < oldest) await rm(path, { force: true })
}

const blobDirectory = () => join(filesRoot(), BLOB_DIRECTORY)

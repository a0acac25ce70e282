/*
 * Copies files into folders of their own under the trash directory and deletes those copies once
 * no trash row names them. The marker beside a copy is written twice, first with the folder's
 * identity and then with the content's too, so a later inspection can tell whether both are still
 * what was written. Readers are counted in memory, and a sweep leaves held backups alone. What
 * doesn't match its marker is refused and stays on disk.
 */
import { constants, type Stats } from 'node:fs'
import { chmod, copyFile, mkdir, open, readdir, rm, rmdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import { flushFile, flushFolder } from '#runtime-core/atomic-file'
import { READ_PLAIN_FILE, statusOf } from '#workspace-core/media-root'

/** A file on this device, or its bytes. */
export type BackupContent = { diskPath?: string | null; bytes?: Uint8Array | null }

/**
 * `pending` counts backups still held or named by a row, `failed` those whose check or removal
 * threw. An id with no folder or no marker at the first look isn't counted.
 */
export type SweepResult = { removed: number; pending: number; failed: number }

export type SweepGuard = {
  /** Whether a row of the trash still names the backup. */
  referenced(path: string): Promise<boolean>
  /** Runs the check and the removal while nobody else can add such a row. */
  locked<Result>(work: () => Promise<Result>): Promise<Result>
}

/**
 * A marker written here takes a few hundred bytes; a larger file is refused unread.
 */
const MARKER_BYTES = 4096
/**
 * Lower-case UUIDs, as crypto.randomUUID gives them. No slash or dot fits, so a path built from an
 * id stays below the root.
 */
const ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/

/**
 * Copies of removed files, each in a folder of its own beside a marker that says what exactly was written there.
 * Cleaning up removes only what it recognises as its own and untouched.
 */
export class TrashBackups {
  readonly #root: string
  /**
   * Number of holders by content path. It lives in this instance, so a sweep through another
   * instance doesn't see these holds.
   */
  readonly #readers = new Map<string, number>()

  constructor(directory: string) {
    this.#root = join(directory, 'trash')
  }

  path(id: string) {
    if (!ID.test(id)) throw refused('TRASH_BACKUP_ID_INVALID')
    return join(this.#root, id, 'content')
  }

  /** Keeps the sweep away from a backup until the function it gives is called. */
  hold(path: string) {
    this.#readers.set(path, (this.#readers.get(path) ?? 0) + 1)
    // Makes a second call of the same release do nothing; otherwise it would take away somebody
    // else's hold.
    let held = true
    return () => {
      if (!held) return
      held = false
      const left = this.#readers.get(path)! - 1
      if (left) this.#readers.set(path, left)
      else this.#readers.delete(path)
    }
  }

  /** `hold` it while no row names it yet. */
  async create(id: string, { diskPath, bytes }: BackupContent) {
    const content = this.path(id)
    const folder = join(this.#root, id)
    const marker = join(folder, 'cleanup.json')
    await mkdir(this.#root, { recursive: true, mode: 0o700 })
    await this.#rootStatus()
    // Not recursive, so an id that is already in use fails. It stands before the `try`, so that
    // failure doesn't delete the existing folder.
    await mkdir(folder, { mode: 0o700 })
    const record = { version: 1, id, kind: 'directory', directory: nodeOf((await statusOf(folder))!) }
    try {
      // The marker reaches the disk before any content does, then the folder entries that lead to
      // it.
      await writeFile(marker, JSON.stringify(record), { flag: 'wx', mode: 0o600, flush: true })
      await flushFolder(folder)
      await flushFolder(this.#root)
    } catch (error) {
      // A folder without a marker is passed over by the sweep, so it has to go now.
      await rm(folder, { recursive: true, force: true })
      throw error
    }

    const { COPYFILE_EXCL, COPYFILE_FICLONE } = constants
    // Refuses to overwrite, and shares the data blocks where the file system can clone; elsewhere
    // it is an ordinary copy.
    if (diskPath) await copyFile(diskPath, content, COPYFILE_EXCL | COPYFILE_FICLONE)
    else await writeFile(content, bytes ?? '', { flag: 'wx', mode: 0o600 })
    await chmod(content, 0o600)
    await flushFile(content)
    // Taken after chmod and the flush, because chmod changes ctime and an earlier identity would
    // no longer match.
    const file = identityOf((await statusOf(content))!)
    // 'r+' writes over the old text without cutting it off. That works because the new record
    // starts with the same fields and is longer.
    await writeFile(marker, JSON.stringify({ ...record, file }), { flag: 'r+', flush: true })
    await flushFolder(folder)
    return content
  }

  /** Checks a backup that is about to be read, and holds it. */
  async retain(id: string, path: string) {
    if (this.path(id) !== path) throw refused('TRASH_BACKUP_PATH_INVALID')
    // Held before the inspection, so a sweep that gets to this backup meanwhile finds a reader.
    // The caller must call the release when done reading.
    const release = this.hold(path)
    try {
      if (!(await this.#inspect(id))?.hasFile) throw refused('TRASH_BACKUP_FILE_MISSING')
      return release
    } catch (error) {
      release()
      throw error
    }
  }

  /** Removes the backups that no row names any more: all of them, or those of `ids`. */
  async sweep(guard: SweepGuard, ids?: readonly string[]): Promise<SweepResult> {
    const result = { removed: 0, pending: 0, failed: 0 }
    const attempt = async (work: () => Promise<unknown>) => {
      try {
        await work()
      } catch (error) {
        result.failed++
        const { code = 'UNKNOWN' } = error as { code?: string }
        console.warn('[desktop-trash] BACKUP_CLEANUP_PENDING', code)
      }
    }
    let backups = ids ?? []
    // Without `ids` the folders on disk are listed; an empty list means none. A listing that fails
    // counts as one failure.
    if (!ids) await attempt(async () => void (backups = await this.#ids()))
    for (const id of backups)
      await attempt(async () => {
        const seen = await this.#inspect(id)
        // The first inspection runs outside the lock. #remove inspects again inside it and
        // compares the two states.
        if (seen) result[await guard.locked(() => this.#remove(id, seen.state, guard))]++
      })
    return result
  }

  async #remove(id: string, seen: string, { referenced }: SweepGuard) {
    const path = this.path(id)
    if (this.#readers.has(path) || (await referenced(path))) return 'pending'
    const now = await this.#inspect(id)
    if (!now) return 'removed'
    if (now.state !== seen) throw refused('TRASH_BACKUP_CHANGED')
    // The marker goes after the content, so an interrupted removal leaves a folder the next sweep
    // still recognises. rmdir fails if something else has appeared in it.
    await rm(path, { force: true })
    await rm(join(this.#root, id, 'cleanup.json'))
    await rmdir(join(this.#root, id))
    return 'removed'
  }

  async #ids() {
    if (!(await this.#rootStatus())) return []
    const entries = await readdir(this.#root, { withFileTypes: true })
    return entries.filter(entry => entry.isDirectory() && ID.test(entry.name)).map(entry => entry.name)
  }

  async #rootStatus() {
    const status = await statusOf(this.#root)
    if (status && !status.isDirectory()) throw refused('TRASH_BACKUP_ROOT_INVALID')
    return status
  }

  /** What stands there, when all of it is ours; `state` changes with any of it. */
  async #inspect(id: string) {
    const path = this.path(id)
    const folder = join(this.#root, id)
    const root = await this.#rootStatus()
    const directory = root && (await statusOf(folder))
    if (!directory) return undefined
    if (!directory.isDirectory()) throw refused('TRASH_BACKUP_DIRECTORY_INVALID')
    const marker = await readMarker(join(folder, 'cleanup.json'))
    if (!marker) return undefined

    const record: unknown = JSON.parse(marker.text)
    const own = isRecord(record) && record.version === 1 && record.id === id && record.kind === 'directory'
    // A folder recreated or copied under the same id has another inode and is refused.
    if (!own || !same(record.directory, nodeOf(directory))) throw refused('TRASH_BACKUP_MARKER_INVALID')
    const names = await readdir(folder)
    if (names.some(name => name !== 'content' && name !== 'cleanup.json'))
      throw refused('TRASH_BACKUP_UNKNOWN_CONTENT')
    const content = await statusOf(path)
    const file = content && identityOf(content)
    if (content && !content.isFile()) throw refused('TRASH_BACKUP_FILE_INVALID')
    // Content without a recorded identity is refused too, as when `create` stopped before its
    // second marker.
    if (file && !same(record.file, file)) throw refused('TRASH_BACKUP_CHANGED')
    const state = JSON.stringify([nodeOf(root), nodeOf(directory), marker, file])
    return { state, hasFile: Boolean(file) }
  }
}

async function readMarker(path: string) {
  const status = await statusOf(path)
  if (!status) return undefined
  if (!status.isFile() || status.size > MARKER_BYTES) throw refused('TRASH_BACKUP_MARKER_INVALID')
  await using file = await open(path, READ_PLAIN_FILE)
  const identity = identityOf(await file.stat())
  // Compares the opened file with the one just looked at, so a swap between the two calls is
  // noticed.
  if (!same(identity, identityOf(status))) throw refused('TRASH_BACKUP_MARKER_CHANGED')
  return { identity, text: await file.readFile('utf8') }
}

const refused = (code: string) => failure('回收站备份已变化或暂时不可用，原文件已保留', 503, { code })

const nodeOf = ({ dev, ino }: Stats) => ({ dev, ino })
/**
 * Replacing 4 bytes by 4 others keeps the size but moves the times, so the identity differs.
 */
const identityOf = ({ dev, ino, size, mtimeMs, ctimeMs }: Stats) => ({ dev, ino, size, mtimeMs, ctimeMs })
/**
 * Compares text, so the order of keys in nodeOf and identityOf matters: changing it would make
 * existing markers fail to match.
 */
const same = (stored: unknown, current: object) => JSON.stringify(stored) === JSON.stringify(current)

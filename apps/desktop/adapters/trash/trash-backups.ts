import { constants, type Stats } from 'node:fs'
import { chmod, copyFile, link, mkdir, open, readdir, rm, rmdir, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { failure } from '#contracts/errors'
import { isRecord, recordOf, sameJson } from '#contracts/json'
import { flushFile, flushFolder } from '#runtime-core/atomic-file'
import { inParallel } from '#workspace-core/in-parallel'
import { READ_PLAIN_FILE, statusOf } from '#workspace-core/media-root'

/** A file on this device, or its bytes. */
export type BackupContent = { diskPath?: string | null; bytes?: Uint8Array | null }

export type SweepResult = { removed: number; pending: number; failed: number }

export type SweepGuard = {
  /** Whether a row of the trash still names the backup of this id. */
  referenced(id: string): Promise<boolean>
  /** Runs the check and the removal while nobody else can add such a row. */
  locked<Result>(work: () => Promise<Result>): Promise<Result>
}

/** Early versions put the file into the trash itself, without a folder around it: "legacy". */
type Backup = { id: string; kind: 'directory' | 'legacy'; path: string; marker: string }

const MARKER_BYTES = 4096
const ID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/

/**
 * Copies of removed files, each beside a marker that says what exactly was written there. Cleaning up removes only
 * what it recognises as its own and untouched.
 */
export class TrashBackups {
  readonly #root: string
  readonly #readers = new Map<string, number>()

  constructor(directory: string) {
    this.#root = join(directory, 'trash')
  }

  /** Where the backup of this id lies. */
  path(id: string) {
    return this.#backup(id, 'directory').path
  }

  /** Where a backup lies now: the data folder may have moved since its place was noted. */
  current(id: string, noted: string) {
    return this.#backup(id, kindAt(noted)).path
  }

  /** Keeps the sweep away from a backup until the function it gives is called. */
  hold(path: string) {
    this.#readers.set(path, (this.#readers.get(path) ?? 0) + 1)
    let held = true
    return () => {
      if (!held) return
      held = false
      const left = this.#readers.get(path)! - 1
      if (left) this.#readers.set(path, left)
      else this.#readers.delete(path)
    }
  }

  /** `hold` its path before, until a row names it; `flush` it before that row is written. */
  async create(id: string, content: BackupContent) {
    const { path, marker } = this.#backup(id, 'directory')
    const folder = dirname(path)
    await mkdir(this.#root, { recursive: true, mode: 0o700 })
    await this.#rootStatus()
    await mkdir(folder, { mode: 0o700 })
    try {
      const record = { version: 1, id, kind: 'directory', directory: nodeOf((await statusOf(folder))!) }
      await writeFile(marker, JSON.stringify(record), { flag: 'wx', mode: 0o600 })
      const linked = await putContent(path, content)
      const file = fileIdentity((await statusOf(path))!, linked)
      await writeFile(marker, JSON.stringify({ ...record, ...(linked && { link: true }), file }), {
        flag: 'r+',
      })
    } catch (error) {
      await rm(folder, { recursive: true, force: true })
      throw error
    }
    return path
  }

  /** Forces new backups to the disk. After all of them are made, one pass of the disk's journal serves many. */
  async flush(paths: readonly string[]) {
    if (!paths.length) return
    await flushFolder(this.#root)
    await inParallel(paths, async path => {
      await Promise.all([flushFile(this.#find(path).marker), flushFolder(dirname(path))])
    })
  }

  /** Checks a backup that is about to be read, and holds it. */
  async retain(id: string, path: string) {
    const backup = this.#find(path)
    if (backup.id !== id) throw refused('TRASH_BACKUP_ID_INVALID')
    const release = this.hold(path)
    try {
      if (backup.kind === 'legacy') await this.#adopt(backup)
      if (!(await this.#inspect(backup))?.hasFile) throw refused('TRASH_BACKUP_FILE_MISSING')
      return release
    } catch (error) {
      release()
      throw error
    }
  }

  /** Where all backups lie that a sweep may remove; `named` are the ids of those that it leaves alone. */
  async paths(named: ReadonlySet<string> = new Set()) {
    return (await this.#all()).filter(({ id }) => !named.has(id)).map(({ path }) => path)
  }

  /** Removes those of the backups that no row names any more, as far as it gets. */
  async sweep(guard: SweepGuard, paths: readonly string[], signal?: AbortSignal): Promise<SweepResult> {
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
    for (const path of paths) {
      if (signal?.aborted) break
      await attempt(async () => {
        if (this.#readers.has(path)) return void result.pending++ // it may only be half written
        const backup = this.#find(path)
        const seen = await this.#inspect(backup)
        if (seen) result[await guard.locked(() => this.#remove(backup, seen.state, guard))]++
      })
    }
    return result
  }

  async #remove(backup: Backup, seen: string, { referenced }: SweepGuard) {
    const { id, kind, path, marker } = backup
    if (this.#readers.has(path) || (await referenced(id))) return 'pending'
    const now = await this.#inspect(backup)
    if (!now) return 'removed'
    if (now.state !== seen) throw refused('TRASH_BACKUP_CHANGED')
    await rm(path, { force: true })
    await rm(marker)
    if (kind === 'directory') await rmdir(dirname(path))
    return 'removed'
  }

  #backup(id: string, kind: Backup['kind']): Backup {
    if (!ID.test(id)) throw refused('TRASH_BACKUP_ID_INVALID')
    const place = join(this.#root, id)
    return kind === 'directory'
      ? { id, kind, path: join(place, 'content'), marker: join(place, 'cleanup.json') }
      : { id, kind, path: place, marker: join(this.#root, `.${id}.cleanup.json`) }
  }

  #find(path: string) {
    const kind = kindAt(path)
    const id = basename(kind === 'directory' ? dirname(path) : path)
    const backup = ID.test(id) ? this.#backup(id, kind) : undefined
    if (backup?.path !== path) throw refused('TRASH_BACKUP_PATH_INVALID')
    return backup
  }

  async #all() {
    if (!(await this.#rootStatus())) return []
    const entries = await readdir(this.#root, { withFileTypes: true })
    return entries.flatMap(entry => {
      const legacy = /^\.(.*)\.cleanup\.json$/.exec(entry.name)?.[1] ?? ''
      if (ID.test(legacy)) return [this.#backup(legacy, 'legacy')]
      return entry.isDirectory() && ID.test(entry.name) ? [this.#backup(entry.name, 'directory')] : []
    })
  }

  /** Gives an early backup the marker that it was made without. */
  async #adopt({ id, kind, path, marker }: Backup) {
    if (await statusOf(marker)) return
    const status = await statusOf(path)
    if (!status?.isFile()) throw refused('TRASH_BACKUP_FILE_INVALID')
    await writeMarker(marker, { version: 1, id, kind, file: identityOf(status) })
  }

  async #rootStatus() {
    const status = await statusOf(this.#root)
    if (status && !status.isDirectory()) throw refused('TRASH_BACKUP_ROOT_INVALID')
    return status
  }

  /** What stands there, when all of it is ours; `state` changes with any of it. */
  async #inspect({ id, kind, path, marker: markerPath }: Backup) {
    const root = await this.#rootStatus()
    const folder = root && (await statusOf(dirname(path)))
    if (!folder) return undefined
    if (!folder.isDirectory()) throw refused('TRASH_BACKUP_DIRECTORY_INVALID')
    const marker = await readMarker(markerPath)
    if (!marker) return undefined

    const record: unknown = JSON.parse(marker.text)
    const own = isRecord(record) && record.version === 1 && record.id === id && record.kind === kind
    if (!own) throw refused('TRASH_BACKUP_MARKER_INVALID')
    // the data folder was copied, as to another disk: nothing has the identity that was noted
    const copied = kind === 'directory' && !sameJson(record.directory, nodeOf(folder))
    const names = kind === 'directory' ? await readdir(dirname(path)) : []
    if (names.some(name => name !== 'content' && name !== 'cleanup.json'))
      throw refused('TRASH_BACKUP_UNKNOWN_CONTENT')
    const content = await statusOf(path)
    const file = content && fileIdentity(content, record.link === true)
    if (content && !content.isFile()) throw refused('TRASH_BACKUP_FILE_INVALID')
    const untouched = copied ? recordOf(record.file).size === content?.size : sameJson(record.file, file!)
    if (file && !untouched) throw refused('TRASH_BACKUP_CHANGED')
    const state = JSON.stringify([nodeOf(root), nodeOf(folder), marker, file])
    return { state, hasFile: Boolean(file) }
  }
}

/**
 * A clone, else a second name, since contents never change in place, else a copy: a full disk must let go of its
 * files. Gives true for a second name.
 */
async function putContent(path: string, { diskPath, bytes }: BackupContent) {
  const { COPYFILE_EXCL, COPYFILE_FICLONE_FORCE } = constants
  const works = (attempt: Promise<void>) =>
    attempt.then(
      () => true,
      () => false,
    )
  if (!diskPath) await writeFile(path, bytes ?? '', { flag: 'wx' })
  else if (!(await works(copyFile(diskPath, path, COPYFILE_EXCL | COPYFILE_FICLONE_FORCE)))) {
    if (await works(link(diskPath, path))) return true
    await copyFile(diskPath, path, COPYFILE_EXCL)
  }
  await chmod(path, 0o600)
  await flushFile(path)
  return false
}

async function writeMarker(path: string, record: object) {
  await writeFile(path, JSON.stringify(record), { flag: 'wx', mode: 0o600, flush: true })
  await flushFolder(dirname(path))
}

async function readMarker(path: string) {
  const status = await statusOf(path)
  if (!status) return undefined
  if (!status.isFile() || status.size > MARKER_BYTES) throw refused('TRASH_BACKUP_MARKER_INVALID')
  await using file = await open(path, READ_PLAIN_FILE)
  const identity = identityOf(await file.stat())
  if (!sameJson(identity, identityOf(status))) throw refused('TRASH_BACKUP_MARKER_CHANGED')
  return { identity, text: await file.readFile('utf8') }
}

const kindAt = (path: string) => (basename(path) === 'content' ? 'directory' : 'legacy')

const refused = (code: string) => failure('回收站备份已变化或暂时不可用，原文件已保留', 503, { code })

const nodeOf = ({ dev, ino }: Stats) => ({ dev, ino })
const identityOf = ({ dev, ino, size, mtimeMs, ctimeMs }: Stats) => ({ dev, ino, size, mtimeMs, ctimeMs })
/** A second name shares its times with the first, and removing that one changes them. */
const fileIdentity = (status: Stats, linked: boolean) =>
  linked ? { ...nodeOf(status), size: status.size } : identityOf(status)

/*
 * Exercises `TrashBackups` directly on a temporary directory, without a database. The tests create
 * or fake a backup, hold or alter it, and then read the three counts of a sweep together with what
 * is left on disk. `retain` and `sweep` share the same inspection, so several tests expect the
 * refusal of one to match the failure count of the other.
 */
import {
  constants,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TrashBackups, type SweepGuard } from './trash-backups.ts'

let directory: string
let backups: TrashBackups
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'quor-trash-'))
  backups = new TrashBackups(directory)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => rmSync(directory, { recursive: true }))

const ID = 'b0a7c1de-0000-4000-8000-000000000001'
/**
 * Passes every path it finds, so only holds, the guard and the inspection decide what stays.
 */
const sweep = async (guard: SweepGuard) => backups.sweep(guard, await backups.paths())
/**
 * A guard for which no row names anything. Its lock just runs the work, as nothing competes here.
 */
const unnamed = { referenced: async () => false, locked: <Result>(work: () => Promise<Result>) => work() }

test('a backup stays while it is named or read, and then goes', async () => {
  const path = await backups.create(ID, { bytes: Buffer.from('kept') })
  // `retain` also holds the path, so the sweep counts it as pending before looking at the files.
  const release = await backups.retain(ID, path)
  expect(await sweep(unnamed)).toEqual({ removed: 0, pending: 1, failed: 0 })
  release()
  const named = { ...unnamed, referenced: async (asked: string) => asked === ID }
  expect(await sweep(named)).toEqual({ removed: 0, pending: 1, failed: 0 })
  // the app that ends meanwhile doesn't wait for it
  const ended = await backups.sweep(unnamed, await backups.paths(), AbortSignal.abort())
  // The signal is checked before each path, so an aborted sweep returns without touching the first
  // one.
  expect(ended).toMatchObject({ removed: 0 })
  expect(await sweep(unnamed)).toEqual({ removed: 1, pending: 0, failed: 0 })
  expect(existsSync(dirname(path))).toBe(false)
  await expect(backups.retain(ID, path)).rejects.toMatchObject({
    status: 503,
    code: 'TRASH_BACKUP_FILE_MISSING',
  })
})

// Each row alters one thing that the inspection compares: the file's identity, the names in its
// folder, the marker's size (4097 bytes, one above the limit of 4096) or the kind of file.
test.each<[string, (path: string) => void]>([
  ['TRASH_BACKUP_CHANGED', path => writeFileSync(path, 'changed')],
  ['TRASH_BACKUP_UNKNOWN_CONTENT', path => writeFileSync(join(dirname(path), 'more'), '')],
  [
    'TRASH_BACKUP_MARKER_INVALID',
    path => writeFileSync(join(dirname(path), 'cleanup.json'), ' '.repeat(4097)),
  ],
  [
    'TRASH_BACKUP_FILE_INVALID',
    path => {
      // `symlinkSync` fails on a path that exists, so the file has to go first.
      unlinkSync(path)
      symlinkSync('/etc/hostname', path)
    },
  ],
])('%s: what somebody else has touched is neither read nor removed', async (code, touch) => {
  const path = await backups.create(ID, { bytes: Buffer.from('kept') })
  touch(path)
  await expect(backups.retain(ID, path)).rejects.toMatchObject({ code })
  expect(await sweep(unnamed)).toEqual({ removed: 0, pending: 0, failed: 1 })
  expect(existsSync(path)).toBe(true)
})

test('a backup that is being written is left alone, and no fault', async () => {
  const path = backups.path(ID)
  // The hold is never released. Without it the sweep would try to parse the empty marker and count
  // a failure instead of a pending backup.
  backups.hold(path)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(join(dirname(path), 'cleanup.json'), '')
  expect(await sweep(unnamed)).toEqual({ removed: 0, pending: 1, failed: 0 })
})

test('a backup of an early version is left alone until it has been read once', async () => {
  const path = join(directory, 'trash', ID)
  mkdirSync(dirname(path))
  writeFileSync(path, 'old')
  // All counts are zero because an early backup is listed by its marker, which doesn't exist yet.
  // `retain` writes that marker, and from then on a sweep finds the file.
  expect(await sweep(unnamed)).toEqual({ removed: 0, pending: 0, failed: 0 })
  const release = await backups.retain(ID, path)
  release()
  expect(await sweep(unnamed)).toEqual({ removed: 1, pending: 0, failed: 0 })
  expect(readdirSync(dirname(path))).toEqual([])
})

test('a backup takes no room of its own, and outlives the name that it shares its content with', async () => {
  const diskPath = join(directory, 'content')
  writeFileSync(diskPath, 'kept')
  const path = await backups.create(ID, { diskPath })
  // Finds out whether this disk can clone. A clone has an inode of its own, so its link count is
  // 1; otherwise the backup is a hard link and the count is 2.
  const clones = await copyFile(diskPath, `${diskPath}2`, constants.COPYFILE_FICLONE_FORCE).then(
    () => true,
    () => false,
  )
  expect(statSync(path).nlink).toBe(clones ? 1 : 2)
  // Changes the times of the shared inode, and the unlinking changes them again. A linked backup
  // is recognised by device, inode and size alone, so both are harmless to it.
  utimesSync(diskPath, 1, 1)
  unlinkSync(diskPath)
  const release = await backups.retain(ID, path)
  release()
  expect(await sweep(unnamed)).toEqual({ removed: 1, pending: 0, failed: 0 })
})

test('a backup can be read, and removed, after its data folder was copied to another place', async () => {
  const noted = await backups.create(ID, { bytes: Buffer.from('kept') })
  const other = join(directory, 'other')
  cpSync(join(directory, 'trash'), join(other, 'trash'), { recursive: true })
  backups = new TrashBackups(other)
  // Only the last part of the noted path counts: "content" means a backup with its own folder,
  // which is then looked up under the new root.
  const path = backups.current(ID, noted)
  const release = await backups.retain(ID, path)
  expect(readFileSync(path, 'utf8')).toBe('kept')
  release()
  expect(await sweep({ ...unnamed, referenced: async id => id === ID })).toMatchObject({ pending: 1 })
  // Copying gave the folder another inode, so only the size is compared: "changed" has 7 bytes
  // where the marker says 4. Writing "kept" again brings back 4, and the sweep accepts it.
  writeFileSync(path, 'changed')
  await expect(backups.retain(ID, path)).rejects.toMatchObject({ code: 'TRASH_BACKUP_CHANGED' })
  writeFileSync(path, 'kept')
  expect(await sweep(unnamed)).toMatchObject({ removed: 1 })
})

// Ids are lower case only. The other path doesn't end in "content", so its last part is taken for
// an id, and "hostname" is none.
test('only our own names lead into the trash', async () => {
  expect(() => backups.path(ID.toUpperCase())).toThrow(
    expect.objectContaining({ code: 'TRASH_BACKUP_ID_INVALID' }),
  )
  await expect(backups.retain(ID, '/etc/hostname')).rejects.toMatchObject({
    code: 'TRASH_BACKUP_PATH_INVALID',
  })
})

/*
 * Runs the sweeps on a real folder and SQLite database, then compares what the files read as with
 * what is left on disk. The mocked `node:fs/promises` queues the listed changing calls and runs a
 * hook before each, so one test can copy the folder there and start again from every copy.
 * Elsewhere a faked clock and sparse files reach limits of days and gigabytes quickly.
 */
import {
  cpSync,
  globSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import { useProject } from '#workspace-core/testing/project'
import { createWorkspaceFiles } from '#workspace-core/workspace-files'

/** One change at a time, so that nothing moves while `beforeChange` looks at the disk. */
const disk = vi.hoisted(() => ({ beforeChange() {}, lastChange: Promise.resolve<unknown>(undefined) }))
vi.mock('node:fs/promises', async importOriginal => {
  const own = await importOriginal<Record<string, (...given: unknown[]) => unknown>>()
  const changes = ['copyFile', 'link', 'mkdir', 'rename', 'rm', 'rmdir'].map(name => [
    name,
    (...given: unknown[]) => {
      const change = disk.lastChange.then(() => {
        disk.beforeChange()
        return own[name]!(...given)
      })
      // The caller still gets the rejection from `change`; the queue's tail swallows it, or one
      // failed call would make the later ones fail without running.
      disk.lastChange = change.catch(() => {})
      return change
    },
  ])
  return { ...own, ...Object.fromEntries(changes) }
})

const project = useProject()
const { put, putPlain, text, onDisk, seen } = project
const DAY = 24 * 3_600_000

beforeEach(() => {
  // Only `Date` is faked: real timers still run, while the clock stands still until `later` moves
  // it.
  vi.useFakeTimers({ toFake: ['Date'] })
  return () => vi.useRealTimers()
})
const later = (days: number) => vi.setSystemTime(Date.now() + days * DAY)

test('what an earlier version kept under its own name can be used at once, and becomes a blob', async () => {
  for (const name of ['read', 'replaced', 'moved', 'copied', 'removed', 'gone'])
    await putPlain(`old/${name}.md`)
  await put('old/replaced.md', 'new')
  const change = async (operation: 'rename' | 'copy' | 'remove', name: string, target?: string) =>
    project.files.mutate({ operation, ...(await seen(`old/${name}.md`)), target })
  await change('rename', 'moved', 'there.md')
  await change('copy', 'copied', 'copy.md')
  await change('remove', 'removed')
  const texts = async () => Promise.all((await project.paths()).map(path => text(path)))
  const before = await texts()
  expect(before).toEqual([
    'old/copied.md',
    'old/copied.md',
    'old/gone.md',
    'old/read.md',
    'new',
    'old/moved.md',
  ])

  // what another program has done to one counts, and what it has put beside it is none of ours
  writeFileSync(onDisk('old/read.md'), 'written outside')
  writeFileSync(onDisk('old/mine.txt'), 'mine')
  // The first round gives each plain row a blob, the second looks at the file again and removes
  // it, so a single sweep would leave the old files behind.
  await project.files.sweep()
  await project.files.sweep()
  before[3] = 'written outside'
  expect([await texts(), globSync(onDisk('**/*.*'))]).toEqual([before, [onDisk('old/mine.txt')]])
  expect(await project.files.locate('old/read.md')).toMatchObject({ storage: 'blob', size: 15 })
  for (let month = 0; month < 3; month++) {
    later(31)
    await project.files.sweep()
  }
  expect(readFileSync(onDisk('old/mine.txt'), 'utf8')).toBe('mine')
})

test('killed at any step meanwhile, no file has lost anything, nor taken over what was written into another', async () => {
  // Same content as `old/a.md`, so both end up on one blob; were that blob a link to the plain
  // file, writing into `old/a.md` would change this file too.
  await put('shares.md', 'early')
  await putPlain('old/a.md', 'early')
  await putPlain('old/b.md', 'other')
  const kills = mkdtempSync(join(tmpdir(), 'quor-kills-'))
  onTestFinished(() => rmSync(kills, { recursive: true }))
  const texts: string[] = []
  for (const now of ['early', 'written outside']) {
    writeFileSync(onDisk('old/a.md'), now)
    // The copy taken before change n goes to folder n, and `texts[n]` records what `old/a.md` must
    // read as after a restart from it.
    disk.beforeChange = () =>
      cpSync(project.folder, join(kills, String(texts.push(now) - 1)), { recursive: true })
    await project.files.sweep().finally(() => (disk.beforeChange = () => {}))
  }
  // Without this, a hook that never ran would leave the loop below empty and the test passing.
  expect(texts.length).toBeGreaterThan(10)

  for (const [kill, now] of texts.entries()) {
    const folder = join(kills, String(kill))
    vi.stubEnv('KVT_MEDIA_ROOT', join(folder, 'projects'))
    const database = new SqliteDatabase(join(folder, 'test.sqlite'))
    const files = createWorkspaceFiles(database)
    await files.sweep()
    await files.sweep()
    const read = async (path: string) => (await files.read(path)).bytes.toString()
    const found = await Promise.all(['shares.md', 'old/a.md', 'old/b.md'].map(read))
    const plain = globSync(join(folder, 'projects/local/default/**/*.md'))
    await database.close()
    expect([kill, ...found, ...plain]).toEqual([kill, 'early', now, 'other'])
  }
})

test('a database that comes back in an earlier state finds the contents that it names', async () => {
  await put('a.md', 'one')
  await project.database.exec('CREATE TABLE backup AS SELECT * FROM workspace_files')
  // Past the five minutes of grace, so the next `put` sets 'one' aside at once instead of only
  // marking it.
  later(1)
  await put('a.md', 'two')
  const [kept] = globSync(join(project.folder, 'projects-unlisted/*/*/*'))
  expect(readFileSync(kept!, 'utf8')).toBe('one')
  await project.database.exec('DELETE FROM workspace_files; INSERT INTO workspace_files SELECT * FROM backup')
  expect(await text('a.md')).toBe('one')

  await put('a.md', 'three')
  later(32)
  // This sweep sets aside what no row names, under the current day; the next comes 32 days later,
  // past the 30 days kept, and removes it with its emptied folders.
  await project.files.sweep()
  later(32)
  await project.files.sweep()
  expect(globSync(join(project.folder, 'projects-unlisted/*'))).toEqual([])
})

test('copies of an edited file are bounded without the daily round; what was replaced last stays, however old', async () => {
  const write = async (path: string, content: string, gigabytes: number) => {
    await put(path, content)
    const { diskPath, blob } = await project.files.locate(path)
    truncateSync(diskPath!, gigabytes * 1024 ** 3) // a hole, which takes no room
    return { path: diskPath!, blob: blob! }
  }
  const film = await write('film', 'from last month', 0.5)
  utimesSync(film.path, new Date(Date.now() - 30 * DAY), new Date(Date.now() - 30 * DAY))
  const edits = []
  for (let edit = 0; edit < 5; edit++) edits.push((await write('canvas', `edit ${edit}`, 0.75)).blob)
  await put('canvas', 'now')
  await put('film', 'another')
  // About 14 minutes, more than the grace that has kept the edits in place with only a mark beside
  // them.
  later(0.01)
  await project.files.sweepReplaced()
  const kept = globSync(join(project.folder, 'projects-unlisted/*/*/*')).map(path => path.slice(-64))
  // Of the 2 GiB, the film takes 0.5 and the last two edits 1.5, so the 0.75 of an earlier edit no
  // longer fits.
  expect([project.blobs(), kept.toSorted()]).toEqual([2, [film.blob, ...edits.slice(3)].sort()])
})

test('of what was replaced, the newest is kept while there is room; of what the database has forgotten, all', async () => {
  const enlarge = async (path: string, age: number) => {
    const { diskPath, blob } = await project.files.locate(path)
    truncateSync(diskPath!, 1.25 * 1024 ** 3) // a hole, which takes no room
    const written = new Date(Date.now() - age)
    utimesSync(diskPath!, written, written)
    return blob!
  }
  const replaced: string[] = []
  const forgotten: string[] = []
  for (const [age, name] of ['new', 'old', 'older'].entries()) {
    await put(name, `${name}, at first`)
    // Zero, one and two minutes old, so within the grace: being replaced only leaves a mark, by
    // which the sweep later tells these from the forgotten ones.
    replaced.push(await enlarge(name, age * 60_000))
    await put(name)
    forgotten.push(await enlarge(name, age * DAY))
  }
  await project.database.exec('DELETE FROM workspace_files')
  later(1)
  await project.files.sweep()
  const kept = globSync(join(project.folder, 'projects-unlisted/*/*/*')).map(path => path.slice(-64))
  // The newest replaced content takes 1.25 of 2 GiB, and 0.75 is too little for either of the
  // others; the three forgotten ones, 3.75 GiB together, don't count towards that limit.
  expect([project.blobs(), kept.toSorted()]).toEqual([0, [replaced[0]!, ...forgotten].sort()])
})

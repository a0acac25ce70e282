/*
 * Runs the sweep on a real folder and database and looks at which files are left, and where. Age
 * is simulated in two ways: the first test moves the clock forward, the second sets the files'
 * times back.
 */
import { globSync, mkdirSync, readFileSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useProject } from './testing/project.ts'

const project = useProject()
const DAY = 24 * 3_600_000

test('a file that the user put into a project’s folder is moved aside, and kept for a month', async () => {
  await project.put('a.txt')
  mkdirSync(dirname(project.onDisk('mine/b.txt')))
  writeFileSync(project.onDisk('mine/b.txt'), 'by hand')
  const start = Date.now()
  // Timers stay real, since the sweep waits for actual disk and database work.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const sweepAfter = async (days: number) => {
    vi.setSystemTime(start + days * DAY)
    await project.files.sweep()
    return globSync('projects*/**/*.txt', { cwd: project.folder }).sort()
  }

  const listed = 'projects/local/default/a.txt'
  const aside = expect.stringMatching(/^projects-unlisted\/[-\dT]+\/default\/mine\/b\.txt$/)
  expect(await sweepAfter(0)).toEqual([listed, 'projects/local/default/mine/b.txt'])
  expect(await sweepAfter(1)).toEqual([aside, listed])
  // The disk stamps the folder of moved files by the real clock, so its age counts from about
  // `start`: 29 days are within the 30 that the sweep allows, 32 are past them.
  expect(await sweepAfter(29)).toEqual([aside, listed])
  expect(await sweepAfter(32)).toEqual([listed])
})

test('contents that the database has forgotten are kept aside, the newest first while there is room', async () => {
  for (const [age, name] of ['new', 'large', 'old and large'].entries()) {
    await project.put(name, 'first')
    await project.put(name)
    const { diskPath } = await project.files.locate(name)
    // Two of these exceed the 2 GiB that may be kept: after "new" and "large" about 0.75 GiB is
    // left, too little for the 1.25 GiB of "old and large".
    if (age) truncateSync(diskPath!, 1.25 * 1024 ** 3) // a hole, which takes no room
    const written = new Date(Date.now() - (age + 1) * DAY)
    utimesSync(diskPath!, written, written)
  }
  // The hashes are looked up while rows still name the contents; the deletion below leaves these
  // without a row.
  const hashes = await Promise.all(
    ['new', 'large'].map(async name => (await project.files.locate(name)).blob),
  )
  await project.database.exec('DELETE FROM workspace_files')
  await project.files.sweep()
  const kept = globSync(join(project.folder, 'projects-unlisted/*/_blobs/*'))
  expect([project.blobs(), kept.map(path => path.slice(-64)).sort()]).toEqual([0, hashes.toSorted()])
  expect(
    readFileSync(
      kept.find(path => path.endsWith(hashes[0]!))!,
      'utf8',
    ),
  ).toBe('new')
})

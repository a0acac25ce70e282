import { globSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useProject } from './testing/project.ts'

const project = useProject()
const DAY = 24 * 3_600_000

test('a file that the user put into a project’s folder is moved aside, and kept for a month', async () => {
  await project.put('a.txt')
  mkdirSync(dirname(project.onDisk('mine/b.txt')))
  writeFileSync(project.onDisk('mine/b.txt'), 'by hand')
  const start = Date.now()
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
  expect(await sweepAfter(29)).toEqual([aside, listed])
  expect(await sweepAfter(32)).toEqual([listed])
})

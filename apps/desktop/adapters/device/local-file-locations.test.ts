import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { DesktopWorkspaceFiles } from '#adapters/workspace/workspace-files'
import { createLocalFileLocations } from './local-file-locations.ts'

/** Runs when a file is about to take its name. */
let beforeNamed = (_path: string) => {}

/** A disk without links, as many USB sticks are. */
vi.mock('node:fs/promises', async original => {
  const fs = await original<typeof import('node:fs/promises')>()
  return {
    ...fs,
    link: () => Promise.reject(Object.assign(new Error('No links here'), { code: 'EPERM' })),
    async rename(from: string, to: string) {
      beforeNamed(to)
      return fs.rename(from, to)
    },
    async open(path: string, flags?: string, mode?: number) {
      if (flags === 'wx') beforeNamed(path)
      return fs.open(path, flags, mode)
    },
  }
})

test('what another program writes in the last moment stays, and the copy takes the next name', async ({
  onTestFinished,
}) => {
  const directory = mkdtempSync(join(tmpdir(), 'quorvex-'))
  onTestFinished(() => rmSync(directory, { recursive: true }))
  const project = 'film'
  const bytes = Buffer.from('ours')
  const files = {
    scope: async () => ({ project }),
    locate: async (path: string) => ({
      path,
      project,
      mime: 'text/plain',
      size: 4,
      revision: '1'.repeat(64),
      bytes,
    }),
  } as object as DesktopWorkspaceFiles
  const locationOf = createLocalFileLocations({ files, directory, projectName: () => project })

  const theirs: string[] = []
  beforeNamed = path => void (theirs.length || (writeFileSync(path, 'theirs'), theirs.push(path)))
  const { path } = await locationOf('notes.txt', project, { prepare: true })
  expect(theirs).toHaveLength(1)
  expect([path, ...theirs].map(each => readFileSync(each, 'utf8'))).toEqual(['ours', 'theirs'])
  expect((await locationOf('notes.txt', project, { prepare: true })).path).toBe(path)
})

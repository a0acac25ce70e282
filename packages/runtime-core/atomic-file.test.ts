/*
 * Checks on a real folder that a replaced file has its full content and mode, and that neither
 * success nor failure leaves a temporary file behind. Each test gets a fresh folder, so its
 * listing can be compared exactly.
 */
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { copyFileAtomic, writeFileAtomic } from './atomic-file.ts'

let folder: string
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'quor-atomic-'))))
afterEach(() => rmSync(folder, { recursive: true }))

test('replaces a file whole, with its mode, and leaves nothing beside it', async () => {
  const path = join(folder, 'a.txt')
  writeFileSync(path, 'old', { mode: 0o644 })
  await writeFileAtomic(path, 'new')
  expect(readFileSync(path, 'utf8')).toBe('new')
  // The old file's 0o644 isn't carried over: without a `mode` option the new one gets 0o600.
  expect(statSync(path).mode & 0o777).toBe(0o600)
  await copyFileAtomic(path, join(folder, 'b.txt'), { mode: 0o640 })
  expect(statSync(join(folder, 'b.txt')).mode & 0o777).toBe(0o640)
  expect(readdirSync(folder)).toEqual(['a.txt', 'b.txt'])
})

test('a failure leaves the old content and no temporary file', async () => {
  const path = join(folder, 'taken')
  // A file can't be renamed over a folder, so this write fails only at its last step, with the
  // temporary file already complete.
  mkdirSync(join(path, 'inside'), { recursive: true })
  await expect(writeFileAtomic(path, 'new')).rejects.toThrow()
  const refuse = () => Promise.reject(new Error('not yet'))
  await expect(writeFileAtomic(join(folder, 'x'), 'new', { beforeRename: refuse })).rejects.toThrow('not yet')
  expect(readdirSync(folder)).toEqual(['taken'])
})

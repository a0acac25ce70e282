/*
 * Checks which environment variable decides the media root, and how folders are made below it.
 * Each test has a temporary folder of its own, with the root set to a media folder in it that does
 * not exist at first.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ensureMediaDirectory, mediaRoot } from './media-root.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quor-media-'))
  vi.stubEnv('KVT_MEDIA_ROOT', join(folder, 'media'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

// A blank value still hides the next variable: ' ' is truthy, so 'b' is passed over, and trimming
// then leaves nothing, which gives c/media.
test.each([
  [{ KVT_MEDIA_ROOT: ' a ', MEDIA_ROOT: 'b' }, 'a'],
  [{ KVT_MEDIA_ROOT: '', MEDIA_ROOT: 'b' }, 'b'],
  [{ KVT_MEDIA_ROOT: ' ', MEDIA_ROOT: 'b', KVT_DATA_DIR: 'c' }, 'c/media'],
  [{ KVT_MEDIA_ROOT: '', MEDIA_ROOT: '', KVT_DATA_DIR: '' }, 'data/media'],
])('%j puts the media into %s', (environment, root) => {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  expect(mediaRoot()).toBe(resolve(root))
})

test('folders are made level by level, never through a link and never outside', async () => {
  vi.stubEnv('KVT_MEDIA_MODE', ' Group')
  const made = await ensureMediaDirectory(join(mediaRoot(), 'u/p'))
  expect(statSync(made).mode & 0o777).toBe(0o750)
  mkdirSync(join(folder, 'elsewhere'))
  symlinkSync(join(folder, 'elsewhere'), join(mediaRoot(), 'u/link'))
  // The first path meets the link on its way; the others lie outside the root, at ../elsewhere and
  // at .. itself.
  for (const path of [join(mediaRoot(), 'u/link/x'), join(mediaRoot(), '../elsewhere'), folder])
    await expect(ensureMediaDirectory(path)).rejects.toMatchObject({ status: 422 })
  expect(existsSync(join(folder, 'elsewhere/x'))).toBe(false)
})

/*
 * Makes a small real file of each type, then checks that its bytes reveal the type and that
 * cutting it in half is noticed where the format allows.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { imageMimeFromBytes } from '#contracts/media/image-type'
import { videoMimeFromBytes } from '#contracts/media/video-type'
import { makeMedia } from './testing/media.ts'
import { isWholeMedia } from './whole-media.ts'

test.each([
  ['a.png', 'image/png'],
  ['a.jpg', 'image/jpeg'],
  ['a.webp', 'image/webp'],
  ['a.mp4', 'video/mp4'],
  ['a.mov', 'video/quicktime'],
  ['a.webm', 'video/webm'],
])('%s is known by its bytes, and so is that half of it is missing', async (name, mime) => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvex-whole-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const isImage = mime.startsWith('image/')
  const file = makeMedia(join(folder, name), 'testsrc=s=320x240:d=1', isImage ? ['-frames:v', '1'] : [])
  const bytes = await readFile(file)
  // Both detectors see the same bytes, so the one for the other kind must answer with an empty
  // string.
  const types = [imageMimeFromBytes(bytes), videoMimeFromBytes(bytes)]
  expect(types).toEqual(isImage ? [mime, ''] : ['', mime])
  expect(await isWholeMedia(file, mime)).toBe(true)
  const half = join(folder, 'half')
  // A WebP of 1000 bytes declares 992 at byte 4; 992 + 8 exceeds the 500 that are left, so it
  // isn't whole.
  await writeFile(half, bytes.subarray(0, bytes.length >> 1))
  expect(await isWholeMedia(half, mime)).toBe(mime === 'video/webm') // its length needn't be written
})

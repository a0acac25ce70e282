/*
 * Runs generated pictures and a video through createMediaPreview and checks what comes out: a
 * refusal, a size or colours. Each test makes its own temporary folder and has it removed when the
 * test ends, so the tests share no files.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createMediaPreview } from './media-preview.ts'
import { makeMedia, probeVideo } from './testing/media.ts'

test('a small file that unpacks to gigabytes has no preview, and takes no memory for it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-preview-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = makeMedia(join(folder, 'a.png'), 'color=s=16x16', ['-frames:v', '1'])
  const png = readFileSync(file)
  // A PNG's width stands at byte 16 and its height at 20, both big-endian. The 16x16 file now
  // claims 256 million pixels.
  for (const side of [16, 20]) png.writeUInt32BE(16_000, side)
  writeFileSync(file, png)
  await expect(createMediaPreview(file)).rejects.toThrow('exceeds specified max pixel count')
})

test("a video's preview is as wide as a player shows it", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-preview-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const wide = makeMedia(join(folder, 'wide.mp4'), 'testsrc2=s=180x144:d=0.1,setsar=16/11')
  const preview = join(folder, 'preview.jpg')
  writeFileSync(preview, await createMediaPreview(wide, { video: true }))
  // 180 stored pixels at 16/11 come to 261.8, cut to 261. Both sides are below 320, so nothing is
  // shrunk.
  expect(probeVideo(preview)).toMatchObject({ width: 261, height: 144 })
})

test('a preview doesn’t show the colours that are hidden in the clear parts of a picture', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-preview-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const halfClear = "color=red:s=64x64,format=rgba,geq=r=255:g=0:b=0:a='if(gt(X,31),0,255)'"
  const file = makeMedia(join(folder, 'cut.png'), halfClear, ['-frames:v', '1'])
  const preview = join(folder, 'preview.jpg')
  writeFileSync(preview, await createMediaPreview(file))
  const columns = ['-vf', 'scale=4:1:flags=area,format=rgb24', '-f', 'rawvideo', '-']
  // The picture is averaged into four pixels of three bytes, so 0 is the leftmost quarter and 9
  // the rightmost.
  const [left, right] = [0, 9].map(at =>
    [...execFileSync('ffmpeg', ['-v', 'error', '-i', preview, ...columns])].slice(at, at + 3),
  )
  expect(left![0]! - left![1]!).toBeGreaterThan(200)
  // Grey has nearly equal channels; hidden red showing through would spread them apart.
  expect(Math.max(...right!) - Math.min(...right!)).toBeLessThan(8)
})

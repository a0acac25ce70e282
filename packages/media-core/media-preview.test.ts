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
  expect(probeVideo(preview)).toMatchObject({ width: 261, height: 144 })
})

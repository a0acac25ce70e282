import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createMediaPreview } from './media-preview.ts'
import { makeMedia, probeVideo } from './testing/media.ts'

test("a video's preview is as wide as a player shows it", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-preview-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const wide = makeMedia(join(folder, 'wide.mp4'), 'testsrc2=s=180x144:d=0.1,setsar=16/11')
  const preview = join(folder, 'preview.jpg')
  writeFileSync(preview, await createMediaPreview(wide, { video: true }))
  expect(probeVideo(preview)).toMatchObject({ width: 261, height: 144 })
})

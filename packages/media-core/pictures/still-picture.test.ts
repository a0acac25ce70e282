/*
 * These tests run ffmpeg on small animated WebP files to check which picture `withStill` hands
 * over and how damaged files are refused. `animate` draws a film whose colour tells its first
 * picture from later ones, and `look` reduces what ffmpeg reads to four words. The files share one
 * temporary folder, made before the tests and removed after them.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { withStill } from './still-picture.ts'

let folder: string
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'quor-animated-'))
})
afterAll(() => rmSync(folder, { recursive: true }))

/** Red at first, and then green. */
function animate(name: string, alpha: string, ...options: string[]) {
  // `N` counts frames from 0, so frame 0 is 255 red and the other four are 255 green; "green" in a
  // result means a later picture was read.
  const colours = `r='if(N,0,255)':g='if(N,255,0)':b=0:a='${alpha}'`
  const source = `color=s=64x48:r=5:d=1,format=rgba,geq=${colours}`
  return makeMedia(join(folder, name), source, ['-c:v', 'libwebp_anim', ...options])
}

/** What is seen in the middle of each quarter of the width: red, green or nothing, and how clearly. */
async function look(path: string) {
  const columns = ['-vf', 'format=rgba,scale=4:1:flags=area', '-f', 'rawvideo', '-']
  const pixels = execFileSync('ffmpeg', ['-v', 'error', '-i', path, ...columns])
  return [0, 4, 8, 12].map(at => {
    // Each pixel takes four bytes, so offset 8 is the third quarter: columns 32 to 47 of 64, the
    // only opaque ones in the "smaller" case.
    const [red, green, , alpha] = pixels.subarray(at, at + 4)
    return alpha! < 8 ? 'clear' : `${alpha! > 248 ? '' : 'pale '}${red! > green! ? 'red' : 'green'}`
  })
}

test.each([
  ['without loss', '255', ['-lossless', '1'], ['red', 'red', 'red', 'red']],
  ['half clear', '128', [], ['pale red', 'pale red', 'pale red', 'pale red']],
  ['smaller than the whole', 'if(between(X,32,47),255,0)', [], ['clear', 'clear', 'red', 'clear']],
])('an animated WebP is read by its first picture: one %s', async (name, alpha, options, seen) => {
  expect(await withStill(animate(`${name}.webp`, alpha, ...options), look)).toEqual(seen)
})

test.each<[string, (file: Buffer) => Buffer]>([
  ['before its first picture', file => file.subarray(0, 50)],
  ['in its first picture', file => file.subarray(0, 100)],
  ['to a size of gigabytes', file => file.fill(255, 24, 30)],
  ['in all the rest', file => file.fill(0, 30)],
])('an animated WebP that is damaged %s is refused in words', async (_where, damage) => {
  const path = animate('sound.webp', '255')
  writeFileSync(path, damage(readFileSync(path)))
  // The message shows that the file still counted as animated; otherwise `look` would get the
  // damaged file itself and fail with ffmpeg's own error.
  await expect(withStill(path, look)).rejects.toMatchObject({ status: 422, message: '无法读取有效原图片' })
})

/*
 * Checks keepOriginal and fitImage on drawn pictures: unpainted parts must stay as they were, and
 * a copy is made only as far as limits demand. The originals are mostly red and the answers blue,
 * so a few pixels tell which picture they came from. The common files are drawn once into one
 * folder, where the tests add their own. The long picture goes through both functions, out to a
 * model's shape and back.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { makeMedia } from '#media-core/testing/media'
import { fitImage } from './fitted-image.ts'
import { measureImage } from './image-measure.ts'
import { keepOriginal } from './repainted-image.ts'

let folder: string
const still = ['-frames:v', '1']
const draw = (name: string, source: string, ...more: string[]) =>
  makeMedia(join(folder, name), source, [...still, ...more])
const place = (name: string) => join(folder, name)

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'quor-repaint-'))
  draw('photo.jpg', 'color=red:s=1200x900')
  draw('answer.png', 'color=blue:s=400x304')
  draw('square.png', 'color=blue:s=400x400')
  // clear in its right half
  draw('mask.png', "color=black:s=400x304,format=rgba,geq=r=0:g=0:b=0:a='if(gt(X,200),0,255)'")
})
afterAll(() => rmSync(folder, { recursive: true }))

/** Red, green and blue at a fraction of the width, in the middle. */
function colorAt(file: string, x: number) {
  const crop = `crop=1:1:${x}*iw:ih/2,format=rgb24`
  const args = ['-v', 'error', '-i', file, '-vf', crop, ...still, '-f', 'rawvideo', '-']
  // JPEG shifts values a little, so they are rounded to 0 or 1; anything between becomes 0.5 and
  // matches no expected colour.
  return [...execFileSync('ffmpeg', args)].map(value => (value > 200 ? 1 : value < 55 ? 0 : 0.5))
}
const [red, blue] = [
  [1, 0, 0],
  [0, 0, 1],
]

// Both regions mean the right half. The answer's shape, 400:304, is 1.3 percent off the
// photograph's 4:3, which is within the 2 percent allowed for boxes.
test.each([
  ['a mask', { mask: 'mask.png' }],
  ['boxes', { boxes: [[0.5, 0, 1, 1]] as [number, number, number, number][] }],
])('outside of %s, a smaller answer leaves the photograph as it was', async (_how, region) => {
  const target = place('done.jpg')
  // The table is built before beforeAll has made the folder, so the mask's path can only be put
  // together here.
  const painted = 'mask' in region ? { mask: place(region.mask) } : region
  const repaint = {
    original: place('photo.jpg'),
    answer: place('answer.png'),
    region: painted,
    jpeg: true,
    target,
  }
  expect(await keepOriginal(repaint)).toBe(true)
  expect(await measureImage(target)).toMatchObject({ width: 1200, height: 900 })
  // 0.45 and 0.55 lie 60 pixels either side of the border, beyond its fade.
  expect([0.1, 0.45, 0.55, 0.9].map(x => colorAt(target, x))).toEqual([red, red, blue, blue])
})

test('a picture that no model can make in its shape goes out whole, and comes back unbent', async () => {
  draw('long.png', 'color=red:s=600x100[a];color=lime:s=600x100[b];[a][b]hstack')
  // The picture is 12:1 and the size asked for 3:1, so it can't fill it without being bent.
  const size = { width: 600, height: 200 }
  const copy = await fitImage(place('long.png'), 'image/png', { size, png: true })
  writeFileSync(place('copy.png'), copy!.bytes)
  expect([0.1, 0.9].map(x => colorAt(place('copy.png'), x))).toEqual([red, [0, 1, 0]])
  // it lies from 50 to 150, and what was painted is the right quarter of it
  draw('answer-to-long.png', 'color=blue:s=600x200')
  // The mask has the size of the copy, not of the picture; from that, keepOriginal works out where
  // the picture lay. Clear from column 451 of 600, it covers the last quarter.
  draw('long-mask.png', "color=black:s=600x200,format=rgba,geq=r=0:g=0:b=0:a='if(gt(X,450),0,255)'")
  const region = { mask: place('long-mask.png') }
  const [original, answer, target] = [place('long.png'), place('answer-to-long.png'), place('long-done.png')]
  expect(await keepOriginal({ original, answer, region, jpeg: false, target })).toBe(true)
  expect(await measureImage(target)).toMatchObject({ width: 1200, height: 100 })
  // The painting begins at 0.75 of the width, so 0.7 is still green and 0.8 blue.
  expect([0.1, 0.7, 0.8].map(x => colorAt(target, x))).toEqual([red, [0, 1, 0], blue])
})

/** A cut-out: red on the left, then clear. The right half is painted. */
async function paintCutOut(answer: string, opaque: boolean) {
  // The clear part is black underneath. If that black were mixed in at the border, it would show
  // as a dark line.
  draw('cut-out.png', "color=red:s=400x304,format=rgba,geq=r='255*lt(X,100)':g=0:b=0:a='255*lt(X,100)'")
  const [original, target] = [place('cut-out.png'), place('cut-out-done.png')]
  const region = { mask: place('mask.png') }
  // False from keepOriginal means that no file was written, so there is no row to read.
  if (!(await keepOriginal({ original, answer: place(answer), region, opaque, jpeg: false, target }))) return
  const args = ['-v', 'error', '-i', target, '-vf', 'crop=iw:1:0:100,format=rgba', '-f', 'rawvideo', '-']
  const row = execFileSync('ffmpeg', args)
  // One row of the picture, as red, green, blue and alpha for each column.
  return Array.from({ length: row.length / 4 }, (_, x) => [...row.subarray(x * 4, x * 4 + 4)])
}

// The first answer has the cut-out's size, the second half of it, so it has to be scaled up.
test.each(['answer.png', 'small-answer.png'])(
  'a cut-out stays clear where %s was not asked to paint, and the border has no dark line',
  async answer => {
    draw('small-answer.png', 'color=blue:s=200x152')
    const row = (await paintCutOut(answer, false))!
    // Column 50 is the kept red, 150 was clear and not painted, and 398 is inside the mask's clear
    // part.
    expect([row[50], row[150]![3], row[398]![3]]).toEqual([[255, 0, 0, 255], 0, 255])
    const border = row.filter(([, , , alpha = 0]) => alpha > 40 && alpha < 255)
    expect(border.length).toBeGreaterThan(0)
    // Half-clear pixels must still be nearly full blue, since what was clear may not lend them its
    // black.
    expect(Math.min(...border.map(([, , blue]) => blue!))).toBeGreaterThan(240)
  },
)

test('an extended cut-out gets no clear hole, and an answer in its size is left as the model has matched it', async () => {
  draw('small-answer.png', 'color=blue:s=200x152')
  const row = (await paintCutOut('small-answer.png', true))!
  expect(row[50]).toEqual([255, 0, 0, 255])
  // The mask begins only at column 201, yet everything clear in the original takes the answer. The
  // two columns at the red's edge are left out.
  expect(row.slice(102).every(([red = 0, , blue = 0, alpha]) => !red && blue > 240 && alpha === 255)).toBe(
    true,
  )
  // An opaque answer in the original's own size is refused before anything is drawn.
  expect(await paintCutOut('answer.png', true)).toBeUndefined()
})

test('an answer of another shape stays as it is', async () => {
  const [original, answer, target] = [place('photo.jpg'), place('square.png'), place('no.png')]
  // 1:1 against 4:3 is 25 percent off, far over the limit. Without a mask, the original's own
  // shape is the measure.
  expect(await keepOriginal({ original, answer, region: { boxes: [] }, jpeg: false, target })).toBe(false)
})

test('a picture goes to a model as that takes it, and unchanged where it can', async () => {
  // Random noise hardly compresses, so the byte limits below really take hold.
  draw(
    'noise.png',
    "nullsrc=s=600x450,geq=r='random(1)*255':g='random(2)*255':b='random(3)*255',format=rgb24",
  )
  const fit = async (name: string, limits: object) => {
    const fitted = await fitImage(place(name), 'image/png', limits)
    if (!fitted) return undefined
    writeFileSync(place('fitted'), fitted.bytes)
    // The size is measured from the bytes that came back.
    const { width, height } = await measureImage(place('fitted'))
    return `${fitted.mime} ${width}x${height}`
  }
  const { size: noise } = statSync(place('noise.png'))
  // A limit of exactly the file's size still counts as kept.
  expect(await fit('noise.png', { mimes: ['image/png'], maxBytes: noise })).toBeUndefined()
  expect(await fit('noise.png', { size: { width: 320, height: 240 } })).toBe('image/png 320x240')
  // JPEG is tried at full size before any shrinking.
  expect(await fit('noise.png', { maxBytes: noise * 0.8 })).toBe('image/jpeg 600x450')
  // With only PNG allowed, the sides shrink by a quarter each time: 600x450, 450x338, 338x254.
  expect(await fit('noise.png', { maxBytes: noise / 2, mimes: ['image/png'] })).toBe('image/png 338x254')
  expect(await fit('noise.png', { maxEdge: 300 })).toBe('image/png 300x225')
  // its clear parts stay clear
  expect(await fit('mask.png', { mimes: ['image/png', 'image/jpeg'], maxEdge: 200 })).toBe(
    'image/png 200x152',
  )
})

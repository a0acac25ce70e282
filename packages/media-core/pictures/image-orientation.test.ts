/*
 * Checks that the orientation is found in JPEG, PNG and WebP files and that pixels are turned by
 * it. One plain picture of each type is made up front, and `turned` splices hand-built camera
 * notes into its bytes. look boils a picture down to four letters, so turns and flips can be
 * compared as text.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { crc32 } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createMediaPreview } from '#media-core/media-preview'
import { makeMedia } from '#media-core/testing/media'
import { applyImageOrientation, imageOrientation, readImageOrientation } from './image-orientation.ts'

let folder: string
/**
 * Filled in beforeAll, so it may be read only while tests run, not while their tables are built.
 */
const stored: Record<string, Buffer> = {}

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'quor-photo-'))
  // red on the left, blue on the right
  const source = 'color=red:s=32x32[r];color=blue:s=32x32[b];[r][b]hstack'
  for (const type of ['jpg', 'png', 'webp'])
    stored[type] = readFileSync(makeMedia(join(folder, `a.${type}`), source, ['-frames:v', '1']))
})
afterAll(() => rmSync(folder, { recursive: true }))

/** The smallest notes of a camera: one entry, the orientation. */
function tiff(orientation: number, little: boolean) {
  // 8 bytes of head, 2 for the number of entries, 12 for the entry, and 4 zero bytes that say no
  // further directory follows.
  const bytes = Buffer.alloc(26)
  const short = (value: number, at: number) =>
    little ? bytes.writeUInt16LE(value, at) : bytes.writeUInt16BE(value, at)
  bytes.write(little ? 'II' : 'MM')
  short(42, 2)
  // The directory's offset, 8, as a 32-bit number: its low byte comes first or last by byte order.
  bytes[little ? 4 : 7] = 8
  // One entry, with tag 274 and type 3, a 16-bit number, at bytes 8, 10 and 12.
  for (const [index, value] of [1, 274, 3].entries()) short(value, 8 + index * 2)
  // The entry holds one value, again a 32-bit number; the value itself follows at 18.
  bytes[little ? 14 : 17] = 1
  short(orientation, 18)
  return bytes
}

const EXIF = Buffer.from('Exif\0\0')

function length(size: number, bytes: number, little = false) {
  const field = Buffer.alloc(bytes)
  if (little) field.writeUIntLE(size, 0, bytes)
  else field.writeUIntBE(size, 0, bytes)
  return field
}

const turned: Record<string, (orientation: number) => Buffer> = {
  jpg(orientation) {
    const notes = Buffer.concat([EXIF, tiff(orientation, false)])
    // The segment goes right after the two-byte start mark. Its length counts its own two bytes,
    // hence the 2 added.
    const head = [stored.jpg!.subarray(0, 2), Buffer.from([0xff, 0xe1]), length(notes.length + 2, 2)]
    return Buffer.concat([...head, notes, stored.jpg!.subarray(2)])
  },
  // The first 33 bytes are the signature (8) and the whole IHDR chunk (25), which has to stay
  // first.
  png(orientation) {
    const notes = tiff(orientation, true)
    const chunk = Buffer.concat([Buffer.from('eXIf'), notes])
    // A PNG chunk's sum covers its name and data, but not its length.
    const sum = length(crc32(chunk), 4)
    return Buffer.concat([
      stored.png!.subarray(0, 33),
      length(notes.length, 4),
      chunk,
      sum,
      stored.png!.subarray(33),
    ])
  },
  webp(orientation) {
    const notes = tiff(orientation, true)
    return Buffer.concat([stored.webp!, Buffer.from('EXIF'), length(notes.length, 4, true), notes])
  },
}

/** The colours of the four quarters, red or blue, row by row. */
function look(image: Buffer) {
  const args = [
    '-v',
    'error',
    '-i',
    'pipe:0',
    '-vf',
    'format=rgb24,scale=2:2:flags=area',
    '-f',
    'rawvideo',
    '-pix_fmt',
    'rgb24',
    '-',
  ]
  const pixels = execFileSync('ffmpeg', args, { input: image })
  // Three bytes per pixel: red at `at`, blue two further on.
  const colours = [0, 3, 6, 9].map(at => (pixels[at]! > pixels[at + 2]! ? 'r' : 'b'))
  return colours.join('')
}

test.each(['jpg', 'png', 'webp'])('finds the orientation of a %s', type => {
  expect([1, 6, 8].map(value => readImageOrientation(turned[type]!(value)))).toEqual([1, 6, 8])
  // 9 is outside of 1 to 8 and counts as upright.
  expect(readImageOrientation(turned[type]!(9))).toBe(1)
  expect(readImageOrientation(stored[type]!)).toBe(1)
  // In the JPEG the notes begin at byte 12 and the value would stand at 30, just past the cut; the
  // read fails inside and must still give 1.
  expect(readImageOrientation(turned[type]!(6).subarray(0, 30))).toBe(1)
})

/**
 * Top and bottom of the source are alike, so a vertical flip can't be seen: 4 looks like 1, and 3
 * like 2.
 */
const upright: [number, string][] = [
  [1, 'rbrb'],
  [2, 'brbr'],
  [3, 'brbr'],
  [4, 'rbrb'],
  [5, 'rrbb'],
  [6, 'rrbb'],
  [7, 'bbrr'],
  [8, 'bbrr'],
]

test.each(upright)('a photograph with orientation %i is shown upright', async (orientation, colours) => {
  const path = join(folder, 'turned.jpg')
  writeFileSync(path, turned.jpg!(orientation))
  expect(await imageOrientation(path)).toBe(orientation)
  expect(look(await createMediaPreview(path))).toBe(colours)
})

test.each(['jpg', 'png'])('a %s is turned upright for others, without its notes', async type => {
  const result = await applyImageOrientation(turned[type]!(6))
  expect(look(result!.bytes)).toBe('rrbb')
  // Notes left in the result would have it turned a second time.
  expect(readImageOrientation(result!.bytes)).toBe(1)
  expect(await applyImageOrientation(turned[type]!(1))).toBeUndefined()
})

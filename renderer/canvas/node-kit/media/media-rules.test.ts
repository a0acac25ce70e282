import { expect, test } from 'vitest'
import { assertLocalImageSize, centeredImageCropRect, isValidCropRect } from './image-limits.ts'
import { classifyMediaFile, withTrueType } from './media-kinds.ts'
import { imageFrameSize, knownMediaSize, videoFrameSize } from './media-size.ts'

test.each([
  ['photo.JPG', '', 'image/jpeg', 'image'],
  ['notes', 'application/octet-stream', 'application/octet-stream', undefined],
  ['data.json', 'application/json; charset=utf-8', 'application/json', 'text'],
  ['clip.mkv', 'application/octet-stream', 'video/x-matroska', 'video'],
  ['constructor', '', '', undefined],
])('a file %s of type "%s" is %s', (name, type, mimeType, kind) => {
  expect(classifyMediaFile({ name, type })).toEqual({ mimeType, kind })
})

test.each([
  ['a film', [0x47, ...Array<number>(187).fill(0), 0x47], 'video/mp2t'],
  ['a program', [...Buffer.from('Good(luck)')], 'text/plain'],
])('whatever the system calls it, %s that ends in ".ts" is one', async (_case, bytes, mimeType) => {
  for (const type of ['', 'text/vnd.trolltech.linguist', 'video/vnd.dlna.mpeg-tts'])
    expect((await withTrueType(new File([Uint8Array.from(bytes)], 'one.TS', { type }))).type).toBe(mimeType)
})

test('a frame follows the proportion of its media, and no video gets too narrow or too wide', () => {
  expect(imageFrameSize({ width: 1000, height: 2000 })).toEqual({ width: 175, height: 350 })
  expect(videoFrameSize({ width: 100, height: 1000 })).toEqual({ width: 180, height: 1800 })
  expect(videoFrameSize({ width: 1000, height: 100 })).toEqual({ width: 840, height: 84 })
})

test.each([
  [
    { mediaPixels: { width: 8, height: 6 }, ratio: '16:9' },
    { width: 8, height: 6 },
  ],
  [
    { mediaPixels: { width: 0, height: 6 }, ratio: ' 4 × 3 ' },
    { width: 4, height: 3 },
  ],
  [
    { ratio: 'auto', mediaExportSize: { width: 722, height: 410 } },
    { width: 722, height: 410 },
  ],
  [{ mediaExportSize: { width: 2, height: 2 } }, undefined],
])('of %j, the size is %j', (data, size) => {
  expect(knownMediaSize(data)).toEqual(size)
})

test('the page draws images of up to 36 million pixels', () => {
  expect(() => assertLocalImageSize(8192, 4394)).not.toThrow()
  for (const [width, height] of [
    [6000, 6001],
    [8193, 1],
    [10.5, 10],
  ] as const)
    expect(() => assertLocalImageSize(width, height)).toThrow('3600万像素')
})

test('crops lie inside the image, on whole pixels', () => {
  const image = { width: 1000, height: 500 }
  expect(centeredImageCropRect(image, 1)).toEqual({ x: 250, y: 0, width: 500, height: 500 })
  expect(centeredImageCropRect(image, 0)).toEqual({ x: 0, y: 0, ...image })
  expect(isValidCropRect({ x: 250, y: 0, width: 750, height: 500 }, image)).toBe(true)
  expect(isValidCropRect({ x: 251, y: 0, width: 750, height: 500 }, image)).toBe(false)
  expect(isValidCropRect({ x: 0.5, y: 0, width: 10, height: 10 }, image)).toBe(false)
})

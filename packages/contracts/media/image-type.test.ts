/*
 * Checks that an image's type is read from its first bytes, and that other content gives an empty
 * string.
 */
import { expect, test } from 'vitest'
import { imageMimeFromBytes } from './image-type.ts'

/**
 * The size counts the whole box: 8 bytes of header, then four for each string, so four strings
 * make 24.
 */
const box = (size: number, ...brands: string[]) => `\0\0\0${String.fromCharCode(size)}ftyp${brands.join('')}`

test.each([
  ['\x89PNG\r\n\x1a\n\0', 'image/png'],
  ['\xff\xd8\xff\xe0', 'image/jpeg'],
  ['GIF89a', 'image/gif'],
  ['RIFF\n\n\0\0WEBPVP8 ', 'image/webp'],
  ['RIFF\n\n\0\0WAVE', ''],
  ['BM', 'image/bmp'],
  ['MM\0*', 'image/tiff'],
  [box(24, 'mif1', '\0\0\0\0', 'avif', 'heic'), 'image/avif'],
  [box(20, 'mif1', '\0\0\0\0', 'miaf', 'heic'), 'image/heif'],
  [box(24, 'msf1', '\0\0\0\0', 'miaf', 'hevx'), 'image/heic'],
  [box(20, 'isom', '\0\0\0\0', 'mp42'), ''],
  ['', ''],
])('%j is "%s"', (head, mime) => {
  // Latin-1 keeps one byte per character; UTF-8 would turn `\x89` into two.
  expect(imageMimeFromBytes(Buffer.from(head, 'latin1'))).toBe(mime)
})

/*
 * Checks how format names are tidied for messages, how a brand picks one container out of a probed
 * family, and which types pass as references.
 */
import { expect, test } from 'vitest'
import { isReferenceMediaMime, mediaFormatTokens, probedContainerFormat } from './media-formats.ts'

// `xyz` and the empty part after the last comma both become `UNKNOWN`, which is then listed once.
test('names known formats once', () => {
  expect(mediaFormatTokens('video/mp4, mov,xyz,MOV,')).toBe('MP4、MOV、UNKNOWN')
})

// An unknown brand, or a family without both `mov` and `mp4`, leaves the name as it was.
test.each([
  ['mov,mp4,m4a,3gp,3g2,mj2', 'qt  ', 'mov'],
  ['mov,mp4,m4a,3gp,3g2,mj2', '3gp4', '3gp'],
  ['mov,mp4,m4a,3gp,3g2,mj2', 'M4A ', 'm4a'],
  ['mov,mp4', 'iso5', 'mp4'],
  ['mov,mp4', 'what', 'mov,mp4'],
  ['matroska,webm', 'qt', 'matroska,webm'],
])('a file of %s with brand "%s" is %s', (format_name, major_brand, expected) => {
  expect(probedContainerFormat({ format_name, tags: { major_brand } })).toBe(expected)
})

test('only pictures, films and sounds can be references', () => {
  const types = [
    'Image/svg+xml; charset=utf-8',
    'video/x-m4v',
    'text/plain',
    'image/',
    'image/a b',
    'ximage/png',
  ]
  expect(types.filter(isReferenceMediaMime)).toEqual(types.slice(0, 2))
})

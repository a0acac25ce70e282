/*
 * Checks that a generic label gives way to the file's name, and a bare id to the fallback.
 */
import { expect, test } from 'vitest'
import { chooseMediaLabel } from './media-labels.ts'

const id = '0f8fad5b-d9cb-469f-a165-70867728950e'
test.each([
  ['图片', `/files/${id}.png`, '图片 2'],
  ['图片', `/files/cat-${id}.png?v=1`, `cat-${id}.png`],
  [' Cat ', '', 'Cat'],
])('the file labelled %s at %s is called %s', (label, url, name) => {
  expect(chooseMediaLabel(label, url, '图片 2')).toBe(name)
})

import { expect, test } from 'vitest'
import { chooseMediaLabel, isPlaceholderLabel } from './media-labels.ts'

const id = '0f8fad5b-d9cb-469f-a165-70867728950e'
test.each([
  ['图片', `/files/${id}.png`, '图片 2'],
  ['图片', `/files/cat-${id}.png?v=1`, `cat-${id}.png`],
  [' Cat ', '', 'Cat'],
])('the file labelled %s at %s is called %s', (label, url, name) => {
  expect(chooseMediaLabel(label, url, '图片 2')).toBe(name)
})

test('labels that programs give are told from names', () => {
  expect(['', id, 'image 12ab', 'reference-7', 'Photo-00ff', 'ref image 3'].every(isPlaceholderLabel)).toBe(
    true,
  )
  expect(['image', 'cat 1', 'imagery'].some(isPlaceholderLabel)).toBe(false)
})

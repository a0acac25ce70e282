/*
 * Checks the label pattern from both sides: a kind word alone, as in "image", is no placeholder
 * until hex digits follow it.
 */
import { expect, test } from 'vitest'
import { isPlaceholderLabel } from './placeholder-label.ts'

test('labels that programs give are told from names', () => {
  expect(
    [
      '',
      '0f8fad5b-d9cb-469f-a165-70867728950e',
      'image 12ab',
      'reference-7',
      'Photo-00ff',
      'ref image 3',
    ].every(isPlaceholderLabel),
  ).toBe(true)
  expect(['image', 'cat 1', 'imagery'].some(isPlaceholderLabel)).toBe(false)
})

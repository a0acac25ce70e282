/*
 * Checks that a stored history is reduced to usable entries, and that the marks in a prompt are
 * replaced by the names in it.
 */
import { expect, test } from 'vitest'
import { historyPrompt, normalizeReferenceHistory } from './reference-history.ts'

test('cleans a stored history', () => {
  // The first entry with a number wins. Names that look generated and unknown kinds become empty
  // but keep their entry, whereas 101, the text '5' and null are dropped.
  const history = [
    { index: 1, name: ' cat\n', kind: 'IMAGE', extra: true },
    { index: 1, name: 'again' },
    { index: 2, name: 'ref_image-3f', kind: 'PDF' },
    { index: 3, name: '0b7c9f3e-1d2a-4c5b-8e6f-a1b2c3d4e5f6' },
    { index: 4, name: 'image of a cat 12' },
    { index: 101, name: 'x' },
    { index: '5' },
    null,
  ]
  expect(normalizeReferenceHistory(history)).toEqual([
    { index: 1, name: 'cat', kind: 'IMAGE' },
    { index: 2, name: '', kind: '' },
    { index: 3, name: '', kind: '' },
    { index: 4, name: 'image of a cat 12', kind: '' },
  ])
  expect(normalizeReferenceHistory({})).toEqual([])
})

test('writes out the references of a prompt', () => {
  // `$&` has a special meaning in a replacement string; it must come out literally.
  const history = [{ index: 1, name: '$& cat' }]
  // Letter case and extra spaces don't matter, but a space after "ref" and a number without a
  // leading zero are required.
  const prompt = '{{ref 1}}, {{ REF  2 }}, {{ref1}}, {{ref 01}}'
  expect(historyPrompt(prompt, history)).toBe('$& cat, 参考素材 2, {{ref1}}, {{ref 01}}')
  expect(historyPrompt('{{ref 3}}', [], index => `#${index}`)).toBe('#3')
})

/*
 * Feeds the tag filter a list with unusable items and a repeat, then a bare string, which yields
 * nothing.
 */
import { expect, test } from 'vitest'
import { assetTagIds } from './asset-tags.ts'

test('keeps the first 24 usable tags once each', () => {
  const ids = Array.from({ length: 30 }, (_, index) => `tag:${index}`)
  expect(assetTagIds(['with space', 7, '', 'x'.repeat(81), ids[0], ...ids])).toEqual(ids.slice(0, 24))
  expect(assetTagIds('tag:1')).toEqual([])
})

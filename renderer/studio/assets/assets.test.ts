/*
 * Checks reading, filtering and sorting on one small set of files, then the row layout with plain
 * numbers as pictures. The JSON file has no media kind and must drop out.
 */
import { expect, test } from 'vitest'
import { chooseAssets, layOutRows, readAssets } from './assets.ts'

const assets = readAssets([
  { path: 'a.png', mime: 'image/png', size: 5, updatedAt: '2026-01-01T00:00:00Z', displayName: 'Ärmel.png' },
  { path: 'b.mp4', mime: 'Video/mp4', size: 9, updatedAt: '2026-01-03T00:00:00Z' },
  { path: 'canvas.json', mime: 'application/json' },
  { path: 'c.mp3', mime: 'audio/mpeg', updatedAt: '2026-01-02T00:00:00Z' },
])
const names = (filter: object) =>
  chooseAssets(assets, { kind: 'all', search: '', order: 'recent', ...filter }, 'de').map(
    ({ path }) => path[0],
  )

// The sound has no size, counts as 0 and so comes last by size.
test.each([
  ['bca', {}],
  ['abc', { order: 'name' }],
  ['bac', { order: 'size' }],
  ['c', { kind: 'audio' }],
  ['a', { search: ' ärm ' }],
])('shows %s', (expected, filter) => expect(names(filter).join('')).toBe(expected))

test('rows take as many pictures as fit, and the last stays as wide as its own', () => {
  // Three squares take 330 with their gaps; half of the next 210 would exceed the limit of 330, so
  // a new row starts.
  const rows = layOutRows([1, 1, 1, 2, 0.5], ratio => ratio, { width: 320, height: 100, gap: 10 })
  expect(rows.map(({ items, full }) => [items, full])).toEqual([
    [[1, 1, 1], true],
    [[2, 0.5], false],
  ])
})

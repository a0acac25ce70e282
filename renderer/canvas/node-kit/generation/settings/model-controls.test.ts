import { expect, test } from 'vitest'
import type { ModelControl } from '#contracts/models/media-models'
import { pickModelParameters } from './model-controls.ts'

const controls: ModelControl[] = [
  { key: 'style', label: '', type: 'select', options: ['photo', '2'] },
  { key: 'seed', label: '', type: 'number', integer: true, min: 0, max: 9 },
  { key: 'search', label: '', type: 'boolean' },
  { key: 'camera', label: '', type: 'boolean', modes: ['image'] },
]

test.each([
  [
    { style: 'photo', seed: 9, search: true },
    { style: 'photo', seed: 9, search: true },
  ],
  [
    { style: 2, seed: 0 },
    { style: 2, seed: 0 },
  ],
  [{ style: 'oil', seed: 2.5, search: false, camera: true, other: 1 }, {}],
  [{ style: '', seed: 10, search: 'yes' }, {}],
])('of %o a model takes %o', (values, taken) => {
  expect(pickModelParameters({ controls }, 'text', values)).toEqual(taken)
})

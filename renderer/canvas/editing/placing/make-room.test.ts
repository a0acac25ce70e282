/*
 * Checks how far neighbours move right when a box widens from 350 to 620.
 */
import { expect, test } from 'vitest'
import { stepsAside } from './make-room.ts'

const box = (x: number, y: number, width = 350, height = 350) => ({ x, y, width, height })
const grown = { id: 'grown', box: box(0, 0, 620) }

// "a" had a gap of 50, so it keeps 24: 620 + 24 - 400 = 244. Its new right edge, 994, then pushes
// "b" by 994 + 24 - 780 = 238.
test.each([
  ['the next one, and what it would cover', { a: box(400, 0), b: box(780, 100) }, { a: 244, b: 238 }],
  ['nobody where there is room', { a: box(700, 0) }, {}],
  ['nobody above, below or at the other side', { a: box(400, 400), b: box(-400, 0), c: box(400, -380) }, {}],
  ['not what it has covered before', { a: box(200, 0) }, {}],
  ['those that stood closer than usual, as close', { a: box(360, 0) }, { a: 270 }],
])('a node that grows pushes %s', (_name, others, expected) => {
  const placed = Object.entries(others).map(([id, box]) => ({ id, box }))
  expect(Object.fromEntries(stepsAside(grown, box(0, 0), placed))).toEqual(expected)
})

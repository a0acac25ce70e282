/*
 * Pins down where new nodes land, singly or in a block, with a gap of 60 kept around obstacles.
 */
import { expect, test } from 'vitest'
import type { Box } from '#renderer/canvas/core/graph/box'
import { freePlace, placeInRows } from './free-place.ts'

const size = { width: 300, height: 200 }
const box = (x: number, y: number): Box => ({ x, y, ...size })

// Vertical distance counts double: past the box at 20, 50, left costs 340, but up costs 2 * 210 =
// 420.
test.each<[string, Box[], [number, number]]>([
  ['stays where it is free', [box(360, 0)], [0, 0]],
  ['goes to the nearest side', [box(20, 50)], [-340, 0]],
  ['goes below where that is much nearer', [box(0, -190)], [0, 70]],
  ['passes all that is in its way', [box(-20, 0), box(0, 260), box(0, -260), box(340, 0)], [-380, 0]],
])('a new node %s', (_what, obstacles, [x, y]) => {
  expect(freePlace({ x: 0, y: 0 }, size, obstacles)).toEqual({ x, y })
})

test('a new node that is wired stays on its side of the other', () => {
  expect(freePlace({ x: 0, y: 0 }, size, [box(20, 50)], ['y'])).toEqual({ x: 0, y: -210 })
})

// Four files make two columns. The third would start at 0, 260, but the obstacle pushes it right
// to 360, and the fourth follows at 720.
test('several files form a block that begins where they were dropped, and leave out what is there', () => {
  const place = placeInRows({ x: 0, y: 0 }, 4, [box(0, 300)])
  const places = [size, size, size, size].map(place).map(({ x, y }) => [x, y])
  expect(places).toEqual([
    [0, 0],
    [360, 0],
    [360, 260],
    [720, 260],
  ])
})

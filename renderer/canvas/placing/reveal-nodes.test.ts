/*
 * Tries viewOn at zoom 1 with 0.1 as the lowest zoom, where `undefined` means that the view can
 * stay.
 */
import { expect, test } from 'vitest'
import { viewOn } from './reveal-nodes.ts'

const view = { width: 1000, height: 800 }
const box = (x: number, y: number, width = 100, height = 100) => ({ x, y, width, height })

// The bars leave 64 to 704 free, so a box of 100 fits down to 604. A width of 1600 gives 800 /
// 1600 = 0.5.
test.each([
  ['stays where the nodes are seen', box(0, 64), undefined],
  ['moves from under the upper bars', box(0, 63), { x: 50, y: 113, zoom: 1 }],
  ['moves from under the lower bars', box(0, 605), { x: 50, y: 655, zoom: 1 }],
  ['zooms out for what is larger', box(0, 0, 1600, 100), { x: 800, y: 50, zoom: 0.5 }],
  ['zooms out as far as it can', box(0, 0, 100, 60_000), { x: 50, y: 30_000, zoom: 0.1 }],
])('the view %s', (_case, nodes, target) => {
  expect(viewOn(nodes, { x: 0, y: 0, zoom: 1 }, view, 0.1)).toEqual(target)
})

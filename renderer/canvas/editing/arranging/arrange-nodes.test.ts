/*
 * Checks the places that arrangeBoxes and layeredLayout give, with exact numbers for small cases
 * and rules for larger ones. The exact numbers follow from the gaps and clamps in both modules, so
 * changing one there breaks them here.
 */
import { expect, test } from 'vitest'
import type { Box } from '#renderer/canvas/core/graph/box'
import { arrangeBoxes } from './arrange-nodes.ts'
import { layeredLayout } from './layered-layout.ts'

const box = (x: number, y: number, width = 100, height = 100): Box => ({ x, y, width, height })
const places = (boxes: Box[], mode: Parameters<typeof arrangeBoxes>[1]) =>
  arrangeBoxes(boxes, mode).map(({ x, y }) => [x, y])

test('rows and columns are as large as what stands in them, and nodes stand in their middle', () => {
  const uneven = [box(50, 0, 300, 50), box(0, 200)]
  // The only column is 300 wide, so the box of 100 moves in by (300 - 100) / 2 = 100. It starts 50
  // + 80 = 130 down.
  expect(places(uneven, 'vertical')).toEqual([
    [0, 0],
    [100, 130],
  ])
  expect(places(uneven, 'horizontal')).toEqual([
    [180, 25],
    [0, 0],
  ])
  const five = [box(0, 0), box(10, 1), box(5, 2, 200), box(0, 3), box(0, 4)]
  expect(places(five, 'grid')).toEqual([
    [0, 0],
    [180, 0],
    [360, 0],
    [0, 180],
    [180, 180],
  ])
})

const sized = (id: string) => ({ id, width: 200, height: 200 })

test('a canvas is laid out along its edges, and its parts fill rows', () => {
  const nodes = ['a', 'b', 'x', 'y'].map(sized)
  const edges = [
    { source: 'a', target: 'b' },
    { source: 'x', target: 'y' },
  ]
  const row = { a: { x: 0, y: 0 }, b: { x: 360, y: 0 } }
  // Each part is 560 by 200 and the gap is 1.5 * 160 = 240. Shape 2 limits a row to about 1187,
  // but both parts need 800 + 560, so the second starts at 200 + 240 = 440.
  expect(Object.fromEntries(layeredLayout(nodes, edges, 2))).toEqual({
    ...row,
    x: { x: 0, y: 440 },
    y: { x: 360, y: 440 },
  })
  const wide = layeredLayout(nodes, edges, 8)
  expect(Object.fromEntries(wide)).toEqual({ ...row, x: { x: 800, y: 0 }, y: { x: 1160, y: 0 } })
})

test('the shots of a film stay in their order', () => {
  const shots = ['1', '2', '3']
  // Shot 2 has two sources, yet it must stay between 1 and 3.
  const edges = [...shots.map(target => ({ source: 'hero', target })), { source: 'still', target: '2' }]
  const places = layeredLayout(['hero', 'still', ...shots].map(sized), edges, 1)
  expect(shots.toSorted((one, other) => places.get(one)!.y - places.get(other)!.y)).toEqual(shots)
  expect(places.get('hero')!.y).toBeLessThan(places.get('still')!.y)
})

test('400 nodes of all sizes find places without touching each other', () => {
  const nodes = Array.from({ length: 400 }, (_, index) => ({
    id: String(index),
    width: 100 + ((index * 37) % 500),
    height: 80 + ((index * 53) % 700),
  }))
  const edges = nodes.flatMap(({ id }, index) =>
    [3, 7].map(step => ({ source: id, target: String(index + (index % 40) + step) })),
  )
  // Edges past the last node must go: layeredLayout would look up neighbours of an unknown id and
  // throw.
  const known = edges.filter(({ target }) => Number(target) < nodes.length)
  const laidOut = layeredLayout(nodes, known, 1.6)
  const boxes = nodes.map(node => ({ ...node, ...laidOut.get(node.id)! }))
  // The comparisons are strict, so boxes may share a border.
  const touching = boxes.filter((one, index) =>
    boxes
      .slice(index + 1)
      .some(
        other =>
          one.x < other.x + other.width &&
          other.x < one.x + one.width &&
          one.y < other.y + other.height &&
          other.y < one.y + one.height,
      ),
  )
  expect(touching).toEqual([])
})

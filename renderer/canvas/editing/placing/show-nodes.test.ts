import { expect, test } from 'vitest'
import { viewOn } from './show-nodes.ts'

const room = { x: 80, y: 60, width: 800, height: 600 }
const box = (x: number, y: number, width = 100, height = 100) => ({ x, y, width, height })
const at = (x: number, y: number, zoom = 1) => ({ x, y, zoom })

test.each([
  ['stays where all is seen', true, box(80, 560), undefined],
  ['moves as little as it must', true, box(0, 700), at(80, -140)],
  ['zooms out for what is larger', true, box(0, 0, 1600, 100), at(80, 60, 0.5)],
  ['zooms out around the middle', true, box(180, 60, 400, 1200), at(190, 30, 0.5)],
  ['zooms out no farther than it can', true, box(0, 0, 100, 60_000), at(80, 60, 0.1)],
  ['brings into the middle what was asked for', false, box(80, 560), at(350, -250)],
])('the view %s', (_case, gently, nodes, target) => {
  expect(viewOn(nodes, room, at(0, 0), { gently, minZoom: 0.1 })).toEqual(target)
})

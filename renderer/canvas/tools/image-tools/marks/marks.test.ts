/*
 * Checks the stroke history, the boxes derived from it and the refusal of unsuitable strokes, on a
 * 200 by 100 picture.
 */
import { expect, test } from 'vitest'
import { assertStroke, createMarks, markedBoxes, type MarkTool } from './marks.ts'

const size = { width: 200, height: 100 }
const stroke = (tool: MarkTool, ...points: [number, number][]) => ({
  tool,
  color: '#000000',
  size: 4,
  points: points.map(([x, y]) => ({ x, y })),
})

test('clearing can be undone, and a new stroke ends what could be redone', () => {
  const marks = createMarks('inpaint', size)
  marks.commit(stroke('rectangle', [150, 75], [50, 25]), stroke('rectangle', [10, 10], [10, 90]))
  marks.clear()
  expect(marks.hasMarks.value).toBe(false)
  marks.undo()
  // The corners were given in reverse and come back sorted: 50/200 and 25/100, then 150/200 and
  // 75/100. The second rectangle has no width and yields no box.
  expect(markedBoxes(marks)).toEqual([{ tool: 'box', box: [0.25, 0.25, 0.75, 0.75] }])
  // Committing at position 2 cuts off the undone clear, so the redo below finds nothing to
  // restore.
  marks.commit(stroke('eraser', [1, 1]))
  marks.redo()
  expect(marks.strokes.value.map(({ tool }) => tool)).toEqual(['rectangle', 'rectangle', 'eraser'])
})

test.each([
  [stroke('brush', [201, 0]), 'mask', '超出原图范围'],
  [stroke('rectangle', [1, 1]), 'mask', '两个对角点'],
  [stroke('text', [1, 1]), 'mask', '需要 text'],
  [stroke('circle', [1, 1], [9, 9]), 'mask', '不支持该标记工具'],
  [stroke('brush', [1, 1]), 'annotation', '不支持该标记工具'],
] as const)("an agent's stroke is refused, case %#", (given, region, words) => {
  expect(() => assertStroke(given, createMarks('inpaint', size), region)).toThrow(words)
})

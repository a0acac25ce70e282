/*
 * Pins down the pixel arithmetic of drawing a crop, dragging its handles and cutting a picture
 * into tiles. The expected boxes list x, y, width and height in that order, because Object.values
 * follows the order in which the functions build them.
 */
import { expect, test } from 'vitest'
import { gridTiles } from '#renderer/canvas/tools/image-tools/grid/split-grid'
import { cropRectFromDrag, resizeCrop } from './image-geometry.ts'

const image = { width: 400, height: 200 }

// With the ratio 2, a drag of 10 by 40 widens to 80 by 40, so that it covers the pointer. In the
// last corner there is no room left, and the one-pixel minimum pushes the box back to 399, 199.
test.each([
  ['freely', [100, 50], [160, 70], 0, [100, 50, 60, 20]],
  ['backwards', [100, 50], [40, 10], 0, [40, 10, 60, 40]],
  ['a ratio covers the drag', [100, 50], [110, 90], 2, [100, 50, 80, 40]],
  ['a ratio ends at the edge', [100, 150], [400, 200], 1, [100, 150, 50, 50]],
  ['a press in the last corner', [400, 200], [400, 200], 0, [399, 199, 1, 1]],
] as const)('a crop is drawn: %s', (_name, from, to, ratio, box) => {
  const crop = cropRectFromDrag({ x: from[0], y: from[1] }, { x: to[0], y: to[1] }, image, ratio)
  expect(Object.values(crop)).toEqual(box)
})

// For "e" with the ratio 2, the width 200 asks for the height 100, and y moves from 50 to 25 to
// keep the middle. For "n", a pointer below the bottom edge leaves one pixel at 99.
test.each([
  ['nw', 50, 20, 0, [50, 20, 150, 80]],
  ['e', 300, 0, 0, [100, 50, 200, 50]],
  ['e', 300, 0, 2, [100, 25, 200, 100]],
  ['n', 0, 190, 0, [100, 99, 100, 1]],
] as const)('the handle %s is dragged to %i, %i with the ratio %i', (handle, x, y, ratio, box) => {
  const start = { x: 100, y: 50, width: 100, height: 50 }
  expect(Object.values(resizeCrop(start, handle, { x, y }, image, ratio))).toEqual(box)
})

// Five pixels in two columns part as 2 and 3: the later tile takes the odd one.
test('tiles cover a picture exactly, row by row', () => {
  expect(gridTiles({ width: 5, height: 3 }, { rows: 2, columns: 2 }).map(Object.values)).toEqual([
    [0, 0, 2, 1],
    [2, 0, 3, 1],
    [0, 1, 2, 2],
    [2, 1, 3, 2],
  ])
  expect(() => gridTiles(image, { rows: 1, columns: 1 })).toThrow('切分参数无效')
  expect(() => gridTiles({ width: 2, height: 9 }, { rows: 3, columns: 3 })).toThrow('小于切分行列数')
})

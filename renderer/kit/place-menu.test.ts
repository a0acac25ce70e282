/*
 * Checks the arithmetic of both placing functions on plain boxes in a window of 1000 by 600, with
 * no page needed.
 */
import { expect, test } from 'vitest'
import { placeListbox, placeMenu } from './place-menu.ts'

const viewport = { width: 1000, height: 600 }
const box = (left: number, top: number, width = 100, height = 30) => ({
  left,
  top,
  width,
  right: left + width,
  bottom: top + height,
})

// The last button ends at 530, which leaves 52 below and 482 above, so the list hangs by its
// bottom: 600 - 500 + 6 = 106.
test.each([
  ['a short button', box(40, 100), 280, { left: 40, top: 136, width: 280, maxHeight: 360 }],
  ['near the right edge', box(950, 100, 40), 200, { left: 788, top: 136, width: 200, maxHeight: 360 }],
  ['near the bottom', box(40, 500), 280, { left: 40, bottom: 106, width: 280, maxHeight: 360 }],
])('a list of %s', (_name, button, least, place) =>
  expect(placeListbox(button, viewport, least)).toEqual(place),
)

const menu = { width: 200, height: 300 }
// Above the low button the top is 400 - 6 - 300 = 94. From right to left the rail's 64 count on
// the right: 1000 - 200 - 64 = 736.
test.each([
  ['below its button', { rect: box(600, 100) }, false, { left: 500, top: 136 }],
  ['above a low button', { rect: box(600, 400) }, false, { left: 500, top: 94 }],
  ['pushed up at a point', { x: 300, y: 500 }, false, { left: 300, top: 288 }],
  ['clear of the rail', { x: 10, y: 10 }, false, { left: 64, top: 56 }],
  ['clear of the rail on the right', { x: 990, y: 100 }, true, { left: 736, top: 100 }],
])('a menu %s', (_name, anchor, rtl, place) => expect(placeMenu(anchor, menu, viewport, rtl)).toEqual(place))

/*
 * Checks the panel's position and height limit in a window of 1000 by 800, with one card for each
 * way of placing it.
 */
import { expect, test } from 'vitest'
import { placeSecondaryPanel } from './place-secondary-panel.ts'

// Rows give the card's left, top, right and bottom, the panel's height, then the expected left,
// top and maxHeight.
test.each([
  ['below', [400, 100, 600, 300], 300, [350, 312, 472]],
  ['above', [400, 500, 600, 700], 300, [350, 136, 420]],
  ['to the right', [400, 200, 600, 600], 300, [612, 200, 768]],
  ['to the left', [700, 200, 900, 600], 300, [388, 200, 768]],
  ['on the card, where only that leaves it whole', [300, 100, 700, 500], 400, [350, 384, 400]],
  ['on its lower half rather than on its toolbar', [300, 300, 900, 600], 330, [450, 454, 330]],
  ['scrolling, where it is higher than the window', [-100, 100, 100, 300], 900, [16, 16, 768]],
] as const)('a panel stands %s', (_name, [left, top, right, bottom], height, wanted) => {
  const place = placeSecondaryPanel(
    { left, top, right, bottom },
    { width: 300, height },
    { width: 1000, height: 800 },
  )
  expect([place.left, place.top, place.maxHeight]).toEqual(wanted)
})

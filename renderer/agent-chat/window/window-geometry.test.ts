/*
 * Checks the window geometry with one table: each row builds a place through the functions under
 * test and compares its drawn box and the width it covers.
 */
import { expect, test } from 'vitest'
import { coverOf, firstPlace, inRoom, moveEdge, placeWindow, windowBox } from './window-geometry.ts'

/**
 * The floating area ends at 48 + 700 = 748, the page at 48 + 752 = 800.
 */
const room = (width: number) => ({ top: 48, width, height: 700, fullHeight: 752 })
/**
 * With a margin of 16 this starts at left 1000 - 16 - 400 = 584 and top 48 + 16 = 64, covering
 * 1000 - 584 = 416.
 */
const fresh = firstPlace(room(1000))
const docked = { ...fresh, docked: true }
const mirrored = firstPlace({ ...room(1000), rtl: true })

// Expected numbers are left, top, width, height and cover, so they depend on the key order of
// windowBox. Past the bottom, top becomes 748 - 16 - 640 = 92.
test.each([
  ['at first', fresh, [584, 64, 400, 640, 416]],
  ['in a narrow room', firstPlace(room(300)), [16, 64, 268, 640, 0]],
  ['moved past the bottom', placeWindow(fresh, 500, 900), [500, 92, 400, 640, 0]],
  ['its left edge pulled past the page', moveEdge(fresh, 'left', 1300), [16, 64, 968, 640, 0]],
  ['its left edge pushed in', moveEdge(fresh, 'left', 100), [664, 64, 320, 640, 336]],
  ['its bottom pulled over the controls', moveEdge(fresh, 'bottom', 940), [584, 64, 400, 668, 416]],
  ['after the page has narrowed', inRoom(placeWindow(fresh, 550), room(800)), [350, 64, 400, 640, 0]],
  ['after it was tiny for a while', inRoom(inRoom(fresh, room(300)), room(1000)), [584, 64, 400, 640, 416]],
  ['docked and widened', moveEdge(docked, 'left', 500), [496, 52, 500, 744, 0]],
  ['at first, from right to left', mirrored, [16, 64, 400, 640, 416]],
  ['after a language from left to right was chosen', inRoom(mirrored, room(1000)), [584, 64, 400, 640, 416]],
  ['docked there and widened', moveEdge({ ...mirrored, docked: true }, 'right', 500), [4, 52, 500, 744, 0]],
])('the window %s', (_, place, expected) =>
  expect([...Object.values(windowBox(place)), coverOf(place)]).toEqual(expected),
)

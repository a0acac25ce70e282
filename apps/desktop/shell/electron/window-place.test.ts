/*
 * Checks where a remembered window opens once screens have changed: at its old place if enough of
 * its top edge can be seen, otherwise with a size alone.
 */
import { expect, test } from 'vitest'
import { placeWindow } from './window-place.ts'

const laptop = { x: 0, y: 25, width: 1440, height: 875 }
const monitor = { x: 1440, y: 0, width: 2560, height: 1400 }
const size = { width: 1200, height: 800 }

// At x 1400 the laptop shows 1440 - 1400 = 40 pixels, fewer than the 100 needed; at x -600 it
// shows 600, so that place stays.
test.each([
  ['on the monitor', { x: 1500, y: 40, ...size }, [laptop, monitor], { x: 1500, y: 40, ...size }],
  ['where the monitor was', { x: 1500, y: 40, ...size }, [laptop], size],
  ['with a strip at the edge', { x: 1400, y: 40, ...size }, [laptop], size],
  ['with its top above the screen', { x: 40, y: -100, ...size }, [laptop], size],
  ['half out of the screen', { x: -600, y: 500, ...size }, [laptop], { x: -600, y: 500, ...size }],
  ['as large as the monitor that has gone', monitor, [laptop], { width: 1440, height: 875 }],
  [
    'larger than the screen at the first start',
    { width: 1440, height: 960 },
    [laptop],
    { width: 1440, height: 875 },
  ],
  ['without a screen', { x: 0, y: 0, ...size }, [], size],
])('a window that stood %s opens within reach', (_, stored, workAreas, opens) =>
  expect(placeWindow(stored, workAreas)).toEqual(opens),
)

/*
 * Pins the rounding and the limits of the timeline's layout and ticks with worked sizes.
 */
import { expect, test } from 'vitest'
import { timelineLayout, timelineTicks } from './timeline-geometry.ts'

test('labels take a quarter of the width, and the zoom widens the lane in quarters', () => {
  expect(timelineLayout(400, 1)).toMatchObject({
    labelWidth: 100,
    laneWidth: 280,
    surfaceWidth: 400,
    maxScroll: 0,
  })
  // A quarter of 1000 is capped at 120, leaving 860 visible; the zoom rounds to 2.25, so the lane
  // is 1935 wide and scrolls by 1075.
  expect(timelineLayout(1000, 2.3)).toMatchObject({ labelWidth: 120, laneWidth: 1935, maxScroll: 1075 })
})

// At 4.2 s the tick at 4 would be just 38 pixels from the end and is dropped. At 300 s the limit
// of 255 ticks stops the steps of 0.2 at 50.8.
test.each([
  [4, 800, [3, 3.5, 4]],
  [4.2, 800, [3, 3.5, 4.2]],
  [10, 100, [0, 10]],
  [300, 100000, [50.6, 50.8, 300]],
])('the ticks of %d s on %d pixels end in %j', (duration, width, last) =>
  expect(timelineTicks(duration, width).slice(-3)).toEqual(last),
)

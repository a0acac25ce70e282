/*
 * Checks the arithmetic of crops and trims at their limits, without a video or a component. The
 * crop cases share one frame and one starting selection, and each trim case starts from the range
 * 1 to 5.
 */
import { expect, test } from 'vitest'
import { displayedPart, videoDisplayGeometry } from '#renderer/canvas/tools/ffmpeg/video-geometry'
import { dragCropRegion, insetCropRect } from './crop-region.ts'
import { setTrimBoundary } from './trim-range.ts'

const frame = { width: 1920, height: 1080 }
/**
 * Comes to 1536 × 864 at (192, 108), so its right edge is 1728 and its lower edge 972.
 */
const crop = insetCropRect(frame, 0.8)

test.for([
  ['move', 0, 0, [192, 108, 1536, 864]],
  ['move', 999, -999, [384, 0, 1536, 864]],
  ['w', 9999, 50, [1726, 108, 2, 864]],
  ['nw', 11, 11, [202, 118, 1526, 854]],
  ['se', 999, -11, [192, 108, 1728, 852]],
  ['draw', -100, -9999, [400, 0, 100, 500]],
] as const)('a crop that is dragged by %s, %s across and %s down', ([mode, x, y, expected]) => {
  // For `nw`, 192 + 11 = 203 is lowered to the even 202, and the width becomes 1728 − 202 = 1526.
  const dragged = dragCropRegion({ mode, crop, from: { x: 500, y: 500 } }, { x: 500 + x, y: 500 + y }, frame)
  expect(Object.values(dragged)).toEqual(expected)
})

test('a crop is named by the size in which a player shows it', () => {
  const upright = { index: 0, width: 90, height: 160, sample_aspect_ratio: '1:2', tags: { rotate: '90' } }
  expect(displayedPart({ width: 80, height: 90 }, videoDisplayGeometry(upright))).toEqual({
    width: 160,
    height: 90,
  })
})

test.for([
  ['start', 1.234, { start: 1.23, end: 5 }],
  ['start', 9, { start: 4.99, end: 5 }],
  ['end', 0, { start: 1, end: 1.01 }],
  ['end', 99, { start: 1, end: 8.2 }],
] as const)('the %s of a trim that is set to %s', ([boundary, value, expected]) => {
  // The duration is no whole hundredth, so the latest end is 8.2 and not 8.21.
  expect(setTrimBoundary({ start: 1, end: 5 }, boundary, value, 8.208)).toEqual(expected)
})

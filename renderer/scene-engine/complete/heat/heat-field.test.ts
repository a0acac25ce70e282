/*
 * Pins down the numbers of the heat map code: texture sizes, the colour table and the field
 * itself. The fields are tiny, so that each expected texel can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { buildColorLut } from './heat-colors.ts'
import { buildHeatField, buildHeatField2D } from './heat-field.ts'
import { planeHeatTextureSize, volumeHeatTextureSize } from './heat-sizes.ts'

// 10 units ask for 40 texels and get the least, 256. The last volume asks for 2048 by 2048 by 160,
// twenty times the budget, so each side shrinks by the cube root of 1/20, about 0.368.
test('textures follow the size, within their budget', () => {
  expect(planeHeatTextureSize(10, 100)).toEqual({ width: 256, height: 400 })
  expect(volumeHeatTextureSize(10, 10, 0.5)).toEqual({ width: 256, height: 256, depth: 8 })
  expect(volumeHeatTextureSize(1000, 1000, 100)).toEqual({ width: 754, height: 754, depth: 58 })
})

test("the end stops' colours go on beyond them", () => {
  // The stops are given out of order on purpose. The five entries sit at 0, 0.25, 0.5, 0.75 and 1,
  // and the middle one is halfway between black and red: 127.5, rounded to 128.
  const lut = buildColorLut(
    [
      { t: 0.75, color: '#f00' },
      { t: 0.25, color: '#000000' },
    ],
    5,
  )
  expect([...lut].filter((_, index) => index % 4 === 0)).toEqual([0, 0, 128, 255, 255])
})

test('each point lays a Gaussian spot of its value', () => {
  // An x of 1.5 is clamped to the far edge, column 8. Of the other three points, one lies at the
  // range's minimum, one has no numeric x and one has no value, so none leaves a spot.
  const hot = { x: 1.5, y: 0, z: 1, temperature: 5 }
  const points = [hot, hot, { x: 0, y: 0, value: 0 }, { x: 'left', y: 0, value: 9 }, { x: 0, y: 0 }]
  const field = {
    points,
    texWidth: 9,
    texHeight: 2,
    texDepth: 2,
    sigmaPixels: 1,
    valueRange: { min: 0, max: 10 },
  }
  const { intensity, rgba } = buildHeatField({ ...field, coordinateMode: 'normalized', composition: 'max' })
  // Layer 1 starts after 2 rows of 9 texels, and the spot is in its row 0, column 8.
  const center = 2 * 9 + 8
  expect([intensity[center], intensity[center - 1], intensity[0]]).toEqual([
    0.5,
    expect.closeTo(0.5 * Math.exp(-0.5)),
    0,
  ])
  expect(buildHeatField2D(field).intensity).toHaveLength(18)
  expect([...rgba.slice(center * 4, center * 4 + 4), ...rgba.slice(0, 4)]).toEqual([
    255, 0, 0, 255, 0, 0, 0, 255,
  ])
  // Spots add up by default, so the two equal points of 0.5 make 1 here, where 'max' kept 0.5.
  expect(buildHeatField(field).intensity[center]).toBe(1)
})

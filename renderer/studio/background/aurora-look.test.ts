/*
 * Checks how the palette follows the accent and falls back on unreadable colours, and that turning
 * a hue moves it as expected.
 */
import { expect, test } from 'vitest'
import { auroraPalette, turnHue } from './aurora-look.ts'

test('a chosen accent brings its neighbours along; the standard one has its own', () => {
  const red = auroraPalette('#ff0000', 'rgb(247 247 247)', true)
  expect(red.a).toEqual([1, 0, 0])
  expect(red.b).toEqual(turnHue([1, 0, 0], 42))
  expect(red.ground[0]).toBeCloseTo(0.969, 3)
  // Spaces and capitals don't keep the standard accent from being recognized.
  expect(auroraPalette(' #8B5CF6', '', false).b).toEqual([0.851, 0.275, 0.937])
  // Colour names aren't read, so violet and the night ground step in.
  expect(auroraPalette('tomato', 'none', false)).toMatchObject({ a: [0.545, 0.361, 0.965], strength: 0.4 })
})

test('a third of the circle turns red to green', () => {
  const [red, green, blue] = turnHue([1, 0, 0], 120)
  expect([red, green, blue].map(part => Math.round(part * 100))).toEqual([0, 100, 0])
})

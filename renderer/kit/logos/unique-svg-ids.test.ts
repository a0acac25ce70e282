/*
 * Checks on one piece of markup that ids and the references to them are renamed together.
 */
import { expect, test } from 'vitest'
import { uniquifySvgIds } from './unique-svg-ids.ts'

test('every reference to an id of the drawing follows it, and others stay', () => {
  // The colon in `v:1` becomes an underscore. `#z` has no id here and `data-id` is no id, so both
  // stay.
  const markup = `<i id="a"/><i id='b.c'/><p fill="url(#a)" mask="url('#b.c')" href="#a" xlink:href="#z"/><p data-id="a"/>`
  expect(uniquifySvgIds(markup, 'v:1')).toBe(
    `<i id="v_1-0"/><i id='v_1-1'/><p fill="url(#v_1-0)" mask="url('#v_1-1')" href="#v_1-0" xlink:href="#z"/><p data-id="a"/>`,
  )
})

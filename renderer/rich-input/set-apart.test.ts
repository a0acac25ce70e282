import { expect, test } from 'vitest'
import { setApart } from './set-apart.ts'

test.each([
  ['', '', 'Effect: fog'],
  ['A fox in the center.', '', ' Effect: fog'],
  ['A fox. ', 'It sleeps.', 'Effect: fog '],
  ['一只狐狸。', '它睡了', 'Effect: fog'],
  ['like \ufffc', '', ' Effect: fog'],
])('between "%s" and "%s"', (before, after, wanted) => {
  expect(setApart('Effect: fog', before, after)).toBe(wanted)
})

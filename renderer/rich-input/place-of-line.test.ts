import { expect, test } from 'vitest'
import { placeOfLine } from './place-of-line.ts'

test.each([
  ['/fox/', '/fox//tag', 2],
  ['/fox/', 'tag//fox/', 3],
  ['/fox', 'tag/fox/tag', 1],
  ['/fox', '/cat', -1],
])('the last line of "%s" in "%s"', (before, after, place) => {
  const lines = before.split('/')
  expect(placeOfLine(lines, lines.length - 1, after.split('/'))).toBe(place)
})

import { expect, test } from 'vitest'
import { seededRandom } from '#tests/support/seeded-random'
import { changedLines } from './changed-lines.ts'

test('what is entered makes one text of the other, in whole lines', () => {
  const random = seededRandom(73)
  const text = () => Array.from({ length: random(7) }, () => ['a', 'b', '\n', '😀', '😁'][random(5)]).join('')
  for (let round = 0; round < 3000; round++) {
    const [before, after] = [text(), text()]
    const { start, end, entered } = changedLines(before, after)
    expect(before.slice(0, start) + entered + before.slice(end)).toBe(after)
    expect(start === 0 || before[start - 1] === '\n').toBe(true)
    expect(end === before.length || before[end] === '\n').toBe(true)
  }
  expect(changedLines('one\ntwo\nthree', 'one\n2\nthree')).toEqual({ start: 4, end: 7, entered: '2' })
})

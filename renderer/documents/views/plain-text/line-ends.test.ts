/*
 * Checks `enterChanges` in two ways: seeded random texts with mixed line ends are compared with a
 * plain splice of the field's text, then two fixed cases pin the exact ends in the file.
 */
import { expect, test } from 'vitest'
import { seededRandom } from '#tests/support/seeded-random'
import { enterChanges, withLineFeeds, type FieldChange } from './line-ends.ts'

test('an edit changes what it changes in the field, and no other line’s end', () => {
  const random = seededRandom(84)
  const text = (ends: string[]) =>
    Array.from({ length: random(9) }, () => ['a', 'b', ...ends][random(2 + ends.length)]).join('')
  for (let round = 0; round < 3000; round++) {
    const before = text(['\n', '\r\n', '\r'])
    const shown = withLineFeeds(before)
    const places = Array.from({ length: 4 }, () => random(shown.length + 1)).sort((one, other) => one - other)
    const changes: FieldChange[] = [
      { start: places[0]!, end: places[1]!, text: text(['\n']) },
      { start: places[2]!, end: places[3]!, text: text(['\n']) },
    ]
    // Both spans count in `shown`, where a "\r\n" is one letter, so the expected text is cut from
    // `shown` and not from `before`.
    const [one, other] = changes as [FieldChange, FieldChange]
    const edited =
      shown.slice(0, one.start) +
      one.text +
      shown.slice(one.end, other.start) +
      other.text +
      shown.slice(other.end)
    // Blind to which line end was written, since all become "\n" here; the fixed cases below tell
    // them apart.
    expect(withLineFeeds(enterChanges(before, changes))).toBe(edited)
  }
  const typed = [{ start: 4, end: 5, text: 'B\n' }]
  expect(enterChanges('one\r\nb\r\nc\nd', typed)).toBe('one\r\nB\r\n\r\nc\nd')
  expect(enterChanges('one\nb\r\nc', typed)).toBe('one\nB\n\r\nc')
})

import { expect, test } from 'vitest'
import { typedNumber } from './typed-number.ts'

test.each([
  ['2,5', 2.5],
  [' -1.25', -1.25],
  ['１２，５', 12.5],
  ['1。5', 1.5],
  ['2,', 2],
  ['', undefined],
  ['1,234', 1.234],
  ['1,234.5', 1234.5],
  ['-1.234.567,8', -1234567.8],
  ['1,2,3', undefined],
  ['far', undefined],
])('%s', (text, number) => expect(typedNumber(text)).toBe(number))

test('where only whole numbers fit, digits may be grouped', () => {
  for (const text of ['44,100', '44.100', '44100']) expect(typedNumber(text, { whole: true })).toBe(44100)
})

/*
 * Checks the sign, the padding and half hours; zero takes a plus.
 */
import { expect, test } from 'vitest'
import { offsetText } from './time-zone.ts'

test.each([
  [330, 'UTC+05:30'],
  [-210, 'UTC-03:30'],
  [0, 'UTC+00:00'],
])('%i minutes east are %s', (minutes, text) => expect(offsetText(minutes)).toBe(text))

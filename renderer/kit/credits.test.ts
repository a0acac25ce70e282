/*
 * Checks cutting and formatting together: 0.999 must drop to 0.99, not round up to 1.
 */
import { expect, test } from 'vitest'
import { cutCredits, formatCredits } from './credits.ts'

test.each([
  [1.15, '1.15 积分'],
  [19.99, '19.99 积分'],
  [0.999, '0.99 积分'],
  [2000, '2,000 积分'],
])('a balance of %d reads %s', (points, text) => expect(formatCredits(cutCredits(points))).toBe(text))

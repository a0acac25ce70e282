/*
 * Checks `spreadLabels` with a height of 20: labels that merely touch stay where they are, covered
 * ones rise until they are clear, and a wide name gives way to short ones. Expected lifts are in
 * input order.
 */
import { expect, test } from 'vitest'
import { spreadLabels } from './spread-labels.ts'

const label = (x: number, y: number, width = 60) => ({ x, y, width })

test.each([
  ['apart', [label(0, 0), label(60, 0), label(0, 20)], [0, 0, 0]],
  ['side by side', [label(0, 0), label(40, 0), label(80, 0)], [0, 20, 0]],
  ['behind one another', [label(0, 0), label(0, 5), label(0, 10)], [30, 15, 0]],
  ['beside one with a long name', [label(0, 0), label(40, 10, 100)], [0, 30]],
  ['before two with short names', [label(50, 0, 200), label(0, 4), label(100, 8)], [16, 0, 0]],
])('names of actors who stand %s', (_, labels, up) => {
  expect(spreadLabels(labels, 20)).toEqual(up)
})

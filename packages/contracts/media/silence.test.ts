/*
 * Checks how a ten-second file is cut around its silences, which status goes with the cut, and
 * which input is refused.
 */
import { expect, test } from 'vitest'
import { segmentsAroundSilence, silenceOptions } from './silence.ts'

const options = silenceOptions()

// In the unsorted case, padding turns the silences into 5.04–7.96 and 2.04–5.96. The one with NaN
// is dropped, and so is 9–9.05, whose end would fall before its start. What sounds is 0–2.04 and
// 7.96–10.
test.each([
  [
    'one pause',
    [[4, 6]],
    -10,
    'split',
    [
      [0, 4.04],
      [5.96, 10],
    ],
  ],
  [
    'silence at both ends',
    [
      [0, 1],
      [9, 10],
    ],
    -10,
    'split',
    [[0.96, 9.04]],
  ],
  [
    'unsorted, overlapping and broken ones',
    [
      [5, 8],
      [2, 6],
      [NaN, 3],
      [9, 9.05],
    ],
    -10,
    'split',
    [
      [0, 2.04],
      [7.96, 10],
    ],
  ],
  ['none', [], -10, 'no_silence', [[0, 10]]],
  ['a quiet file', [[4, 6]], -50, 'all_silent', []],
  ['an empty file', [], -Infinity, 'all_silent', []],
])('%s', (_case, silences, peak, status, segments) => {
  const result = segmentsAroundSilence(
    10,
    silences.map(([start, end]) => ({ start: start!, end: end! })),
    options,
    peak,
  )
  expect(result.status).toBe(status)
  expect(result.segments.map(({ start, end }) => [start, end])).toEqual(segments)
})

test('refuses what it cannot use', () => {
  expect(() => segmentsAroundSilence(0, [], options, -10)).toThrow('无法读取')
  expect(() => segmentsAroundSilence(10, [], options, NaN)).toThrow('无法读取')
  // These 1001 separate silences leave 1002 stretches, counting those before the first and after
  // the last, which is over the limit of 1000.
  const clicks = Array.from({ length: 1001 }, (_, index) => ({ start: index + 0.2, end: index + 0.8 }))
  expect(() => segmentsAroundSilence(1001, clicks, options, -10)).toThrow('片段')
  for (const wrong of [{ thresholdDb: -4 }, { minSilence: 0 }, { padding: NaN }])
    expect(() => silenceOptions(wrong)).toThrow(expect.objectContaining({ status: 422 }))
})

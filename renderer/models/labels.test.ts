/*
 * Checks how sizes, usual times and progress are put into words and numbers. The timings given to
 * setTypicalTimings outlast the call and the test, so the progress test asks for a model that has
 * none.
 */
import { expect, test } from 'vitest'
import { createProgressTracker } from './generation-progress.ts'
import { aspectRatioOf, mediaSizeLabel, modelResolutionLabel, resolutionLabel } from './size-labels.ts'
import { setTypicalTimings, typicalSeconds, typicalTimingLabel } from './typical-timing.ts'

test.each([
  ['1920x1080', '16:9', '1.5K'],
  ['1000x1010', '1:1', '1K'],
  ['1000x600', '5:3', '1K'],
  ['2000x23', '', '<1K'],
  ['512 × 512', '1:1', '<1K'],
  ['2048*2048', '1:1', '2K'],
  ['2160x3840', '9:16', '4K'],
  ['1080p', '', '1080P'],
  ['auto', '', ''],
  ['adaptive', '', 'adaptive'],
])('%s has the shape “%s” and the tier “%s”', (size, ratio, tier) => {
  expect([aspectRatioOf(size), resolutionLabel(size)]).toEqual([ratio, tier])
})

test('a model names its sizes in its own way', () => {
  const own = { modelId: 'gpt-image-2', providerId: 'quorvex' }
  // The longer side, 1536, is above 1024 and gives 2K; by area it is √(1536 × 1024) / 1024 ≈ 1.22,
  // which is nearest to 1K.
  expect(modelResolutionLabel('1536x1024', own)).toBe('2K')
  expect(modelResolutionLabel('1536x1024', { ...own, providerId: 'mine' })).toBe('1K')
  expect(modelResolutionLabel('1536x1024', { ...own, fixedResolution: true })).toBe('')
  // By area this would be 1K (1200 / 1024 ≈ 1.17), but the tier in the label wins.
  const listed = { modelId: 'm', sizes: [{ value: '1600x900', label: '16:9 1.5k' }] }
  expect(mediaSizeLabel('1600x900', 'auto', 'Auto', listed)).toBe('16:9 · 1.5K')
  expect(mediaSizeLabel('AUTO', '', 'Auto', listed)).toBe('Auto')
})

test('the usual time of a model is the measured one that comes nearest', () => {
  const byDuration = { 5: 44, 10: 90, 15: 4 }
  setTypicalTimings([
    { modelId: 'film', typicalTiming: { byDuration, measured: true } },
    { modelId: 'photo', typicalTiming: { seconds: 4, measured: true } },
    { modelId: 'guess', typicalTiming: { seconds: 4 } },
  ])
  // An entry without a timing doesn't wipe the one that is known: photo still has its label below.
  setTypicalTimings([{ modelId: 'photo' }])
  expect([undefined, 7, 8, 99].map(length => typicalSeconds('film', 'video', length))).toEqual([
    90, 44, 90, 4,
  ])
  expect([5, 10, 15].map(length => typicalTimingLabel('film', 'video', length))).toEqual([
    '40s',
    '2 min',
    '10s',
  ])
  expect(['photo', 'guess', 'other'].map(id => typicalTimingLabel(id, 'image'))).toEqual(['10s', '', ''])
})

test('progress never runs backwards, nor ends before the file is there', () => {
  const tracker = createProgressTracker()
  const percent = (phase: string, realPercent?: number, elapsedSeconds = 0) =>
    tracker.view({ phase, realPercent, elapsedSeconds, modelId: 'unknown', kind: 'image' }).percent
  // Without a reported percent the estimate counts, with 60 usual seconds for an image: after 30
  // it is 90 × (1 − e^−0.75) ≈ 47.
  expect([0, 30, 60, 1e9].map(seconds => percent('running', undefined, seconds))).toEqual([0, 47, 70, 90])
  expect([percent('running', 60), percent('running', 40), percent('running', 100)]).toEqual([60, 60, 99])
  // The 100 reported above is still the peak, so saving shows 99; after the reset it falls to its
  // floor of 95.
  expect([percent('saving'), percent('succeeded'), percent('failed')]).toEqual([99, 100, 0])
  tracker.reset()
  expect([percent('saving'), tracker.peek()]).toEqual([95, null])
})

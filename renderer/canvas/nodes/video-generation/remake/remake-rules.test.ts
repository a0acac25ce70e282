import { expect, test } from 'vitest'
import { promptModelFromText, promptModelToText } from '#creative-core/prompt-model'
import { unchangedPrompt } from './default-prompt.ts'
import { normalizeRemakeRanges } from './remake-ranges.ts'
import { quoteRun } from './quote-run.ts'
import {
  configurationKeys,
  keyOf,
  type RemakeAudio,
  type RemakeConfiguration,
  type SegmentRemakeRun,
} from './remake-run.ts'
import type { RemakeWork } from './remake-work.ts'
import { layoutSegmentPrompt, splitSegmentPrompts } from './segment-prompt.ts'
import { changedRange, newRangeAt } from './timeline-ranges.ts'

const range = (id: string, start: number, end: number) => ({ id, start, end })
const [a, b] = [range('a', 3.2, 8), range('b', 12.5, 20)]

test('ranges are rounded and ordered, may touch, and stay inside the video', () => {
  expect(normalizeRemakeRanges([range('b', 4, 12.008), range('a', 0, 3.999)], 12.008)).toEqual([
    range('a', 0, 4),
    range('b', 4, 12),
  ])
  for (const ranges of [
    [],
    [range('a', 0, 3.994)],
    [range('../a', 0, 5)],
    [a, a],
    [a, range('c', 7, 12)],
    [range('a', 58, 63)],
  ])
    expect(() => normalizeRemakeRanges(ranges, 60), JSON.stringify(ranges)).toThrow()
})

test.each([
  [2, 4, 5, range('new', 0.9, 5)],
  [20, 28.04, 60, range('new', 20, 28)],
  [28, 20, 60, range('new', 20, 28)],
  [20, 59, 60, range('new', 20, 50)],
])('a drag from %f to %f s', (from, to, duration, expected) => {
  expect(newRangeAt(from, [], duration, 'new', to)).toEqual(expected)
})

test.each([
  [2, [], range('new', 0, 5)],
  [30.04, [], range('new', 27.5, 32.5)],
  [9, [a, b], range('new', 8, 12.5)],
  [1, [a, b], '没有足够长的空白片段'],
  [40, [a, a, a, a, a], '已达到片段上限'],
])('a click at %f s', (time, ranges, expected) => {
  expect(newRangeAt(time, ranges, 60, 'new')).toEqual(expected)
})

test('a range stops at its neighbour, and at its shortest and longest', () => {
  const changed = [
    changedRange(a, 'move', 9, [a, b], 60),
    changedRange(a, 'start', 9, [a, b], 60),
    changedRange(b, 'end', 99, [a, b], 60),
  ]
  expect(changed).toEqual([range('a', 7.7, 12.5), range('a', 3.9, 8), range('b', 12.5, 42.5)])
})

test('each range keeps its words through every layout; of one that goes only the references stay', () => {
  const source = { kind: 'reference', id: 'film', value: '{{ref 1}}', name: 'Video 1' } as const
  const written = promptModelFromText('Night {{segment:b}}a dog like {{ref 2}}\n{{segment:a}}a cat')
  const both = layoutSegmentPrompt(written, [a, b], source)
  expect(JSON.stringify(both)).toMatch(/segmentSourceIntro.*00:03–00:08/)
  expect(layoutSegmentPrompt(both, [a, b], source)).toEqual(both)
  expect(splitSegmentPrompts(promptModelToText(both), [a, b])).toEqual([
    'Night\na cat',
    'Night\na dog like {{ref 2}}',
  ])
  expect(() => splitSegmentPrompts(promptModelToText(both), [a])).toThrow('已失效')
  expect(promptModelToText(layoutSegmentPrompt(both, [a], source))).toBe('Night {{ref 2}}{{segment:a}}a cat')
  expect(layoutSegmentPrompt(layoutSegmentPrompt([], [a], source), [], source)).toEqual(
    promptModelFromText(''),
  )
  expect(splitSegmentPrompts('', [a])).toEqual([unchangedPrompt()])
})

test("a key doesn't depend on the order in which a merge leaves the members", () => {
  expect(keyOf([{ one: 1, two: { x: 1, y: 2 } }])).toBe(keyOf([{ two: { y: 2, x: 1 }, one: 1 }]))
})

test('a film whose parts were ordered at different times costs nothing until its words are others', async () => {
  const words = (one: string, other: string, audio: RemakeAudio = 'original'): RemakeConfiguration => ({
    draft: { source: { duration: 60 }, ranges: [a, b] } as RemakeConfiguration['draft'],
    request: { prompt: `{{segment:a}}${one}{{segment:b}}${other}` } as RemakeConfiguration['request'],
    audio,
  })
  const part = (range: typeof a, prompt: string) => ({ ...range, prompt, input: {}, output: {} })
  const run = {
    ...{ id: 'paid', phase: 'complete', audio: 'original', references: { images: [], audios: [] } },
    ...{ source: { file: {} }, assetRevisions: {} },
    parts: [part(a, 'A fox'), part(b, 'A wolf')],
    // the second one was refused with its first words
    paidInputKey: configurationKeys(words('A fox', 'An owl')).paidInputKey,
  } as unknown as SegmentRemakeRun
  const data: { segmentRemakeRun: SegmentRemakeRun } = { segmentRemakeRun: structuredClone(run) }
  const model = { type: 'video', modelId: 'seedance-2.5', mode: ['edit'] }
  const work = { data, model, check() {}, persist: async () => {} } as unknown as RemakeWork
  const free = { points: 0, offers: new Map() }

  // there is no film here to prepare another run of
  await expect(quoteRun(work, words('A fox', 'An owl'), [])).rejects.toThrow()
  expect(await quoteRun(work, words('A fox', 'A wolf'), [])).toMatchObject(free)
  expect(data.segmentRemakeRun).toMatchObject({ id: 'paid', phase: 'complete' })
  await expect(quoteRun(work, words('A fox', 'An owl'), [])).rejects.toThrow()

  // stopped before it was merged
  data.segmentRemakeRun = { ...run, phase: 'paused' }
  expect(await quoteRun(work, words('A lion', 'A wolf', 'generated'), [])).toMatchObject(free)
  expect(data.segmentRemakeRun).toMatchObject({ id: 'paid', audio: 'generated' })
})

/*
 * Checks what the history derives from a generation's record: its label, cost, progress, media and
 * the sums of its days. The records hold only the fields that matter to each case, often with a
 * competing value that must lose.
 */
import { expect, test } from 'vitest'
import { createProgressTracker } from '#renderer/models'
import { costOf, groupByDay, mediaOf, progressOf, statusLabel, type Generation } from './generation.ts'

// Saved files outrank the status, so an expired job with 1 of 2 saved is partly saved. A status
// without a text of its own is shown as it stands.
test.each<[string, Generation]>([
  ['提交结果待确认', { status: 'queued', submissionUncertain: true }],
  ['正在取消…', { status: 'confirming', submissionUncertain: true, cancellationRequested: true }],
  ['保存暂未完成', { status: 'saving', error: 'disk' }],
  ['部分已保存', { status: 'expired', localRecovery: { saved: 1, total: 2, items: [] } }],
  ['文件已在此设备上', { status: 'expired', localRecovery: { saved: 2, total: 2, items: [] } }],
  ['later', { status: 'later' }],
])('%s', (label, job) => expect(statusLabel(job)).toBe(label))

// `points: 9` is the decoy: a running job shows the 3 reserved, a finished one the 2 it cost, and
// a failed one nothing.
test.each<[number | undefined, Generation]>([
  [3, { status: 'running', reservedPoints: 3, points: 9 }],
  [2, { status: 'succeeded', reservedPoints: 3, cost: { points: 2 }, points: 9 }],
  [undefined, { status: 'succeeded' }],
  [2, { status: 'cancelled', chargedPoints: 2 }],
  [undefined, { status: 'failed', points: 9 }],
])('costs %s', (points, job) => expect(costOf(job).points).toBe(points))

test('reported progress counts, also as text; without any it is estimated from the time', () => {
  // The clock stands one minute after the start used below, and each view gets a new tracker.
  const view = (job: Generation) =>
    progressOf(job, createProgressTracker(), Date.parse('2026-01-01T00:01:00Z'))
  expect(view({ status: 'running', progress: '42' })).toMatchObject({ percent: 42, estimated: false })
  // Blank progress must count as none, although `Number('')` is 0.
  const since = { status: 'running', progress: '', startedAt: '2026-01-01T00:00:00Z' }
  expect(view(since)).toMatchObject({ percent: 70, estimated: true, status: 'running' })
})

test('a clip comes before its pictures, and nothing comes twice', () => {
  const job = {
    images: [{ url: 'a' }, { url: 'b' }, {}],
    video: { url: 'clip' },
    localRecovery: { saved: 1, total: 1, items: [{ url: 'a', mime: 'image/png', index: 0 }] },
  }
  // `a` is also among the recovered files but shows once, and the picture without an address is
  // left out.
  expect(mediaOf(job).map(({ url }) => url)).toEqual(['clip', 'a', 'b'])
})

test('a day that goes on over the page has no sum', () => {
  const job = (day: number, chargedPoints: number, status = 'succeeded') => ({
    created_at: new Date(2026, 0, day, 12).toISOString(),
    status,
    points: 9,
    chargedPoints,
  })
  // Day 2 comes to 1 + 1 + 0 = 2, as a cancelled job counts with what it was charged.
  const jobs = [job(3, 1), job(2, 1), job(2, 1, 'cancelled'), job(2, 0, 'failed'), job(1, 4)]
  const sums = (page: number) => groupByDay(jobs, { page, pages: 3 }).map(({ spent }) => spent)
  // The first day of a page may have begun on the page before, and the last may go on after it.
  // Page 2 therefore knows only the sum of its middle day.
  expect([sums(1), sums(2), sums(3)]).toEqual([
    [1, 2, undefined],
    [undefined, 2, undefined],
    [undefined, 2, 4],
  ])
})

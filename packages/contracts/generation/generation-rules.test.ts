/*
 * Checks the state table through the questions exported over it: which status may follow which,
 * and when a doubt about the order keeps a job open that would otherwise have ended.
 */
import { expect, test } from 'vitest'
import type { GenerationJob } from './generation-records.ts'
import { assertTransition, canTransition, hasEnded, isGivenUp, isUncertain } from './generation-rules.ts'

test('a generation runs before it succeeds, and ends once', () => {
  expect(assertTransition('running', 'succeeded')).toBe('succeeded')
  // A queued job has to run or save first, an ended one has no successors, and `toString` finds
  // nothing because only the table's own keys count.
  for (const [from, to] of [
    ['queued', 'succeeded'],
    ['succeeded', 'failed'],
    ['toString', 'x'],
  ] as const)
    expect(canTransition(from, to)).toBe(false)
  expect(() => assertTransition('failed', 'running')).toThrow('不允许将生成状态从 failed 改为 running')
})

test.each<[GenerationJob['status'], 'open' | 'ended', inDoubt: 'open' | 'ended']>([
  ['confirming', 'open', 'open'],
  ['running', 'open', 'open'],
  ['failed', 'ended', 'open'],
  ['succeeded', 'ended', 'ended'],
  ['cancelled', 'ended', 'ended'],
  ['expired', 'ended', 'ended'],
])('one that is %s is %s, and %s while somebody doubts that it was taken', (status, told, inDoubt) => {
  // The flag counts at the top level as well as inside `parameters`. Of the four ends only
  // `failed` is reopened by it, since the other three are marked certain.
  const doubts: GenerationJob[] = [
    { submissionUncertain: true },
    { parameters: { submissionUncertain: true } },
  ]
  expect(hasEnded({ status })).toBe(told === 'ended')
  for (const doubt of doubts) {
    const job = { ...doubt, status }
    expect(hasEnded(job)).toBe(inDoubt === 'ended')
    expect([isUncertain(job), isGivenUp({ ...job, cancellationRequested: true })]).toEqual(
      Array(2).fill(inDoubt === 'open'),
    )
  }
})

import { expect, test } from 'vitest'
import type { GenerationFailure } from '#renderer/generation'
import { changeJob, noJob, problemOf, stageOf, type Job, type JobNews } from './job.ts'

const told = (phase: Job['phase'], percent?: number): JobNews => ({ type: 'told', phase, percent })
const failed = (details: object, requestId?: string): JobNews => ({
  type: 'failed',
  failure: Object.assign(new Error('坏了'), details) as GenerationFailure,
  requestId,
})
const abort = { name: 'AbortError' }
const after = (news: JobNews[], job = noJob) =>
  news.reduce((job, one, time) => changeJob(job, one, time), job)
const waits = '原任务尚未确认，请继续取回，不会重新生成。'
const othersJob = '结果会存入该账号的生成历史；此节点可以重新生成，也可以删除。'

test.each<[string, JobNews[], ReturnType<typeof stageOf>, [text: string, billing: string]?]>([
  ['is sent', [], 'submitting'],
  ['waits, and then is made', [told('queued'), told('running')], 'running'],
  ['is being saved', [told('running'), told('saving')], 'saving'],
  ['has ended at the service, which the node is yet to hear', [told('running'), told('failed')], 'running'],
  ['is done', [told('running'), { type: 'succeeded' }], 'succeeded'],
  ['is done, and was seen', [{ type: 'succeeded' }, { type: 'seen' }], 'idle'],
  ['is refused', [failed({ status: 402 })], 'failed', ['坏了', '本次未扣积分。']],
  ['has failed in the first answer', [failed({ requestId: 'id' })], 'failed', ['坏了', '']],
  ['fails', [told('running'), failed({}), told('running')], 'failed', ['坏了', '']],
  ['is stopped before it was sent', [failed(abort)], 'cancelled', ['生成已取消', '本次未扣积分。']],
  ['is cancelled', [failed({ ...abort, generationCancelled: true }, 'id')], 'cancelled', ['坏了', '']],
  ['may have been sent', [failed({ status: 500 }, 'id')], 'pending', [waits, '']],
  ['is another account’s', [failed({ status: 401, code: 'OTHER_ACCOUNT' })], 'failed', ['坏了', othersJob]],
  ['may still run after a stop', [failed({ ...abort, generationPending: true })], 'pending', ['坏了', '']],
])('a job that %s', (_case, news, stage, problem) => {
  const job = after([{ type: 'started', isNew: true }, ...news], { ...noJob, seen: true })
  expect(stageOf(job)).toBe(stage)
  const { text, billing } = problemOf(job) ?? {}
  expect([text, billing]).toEqual(problem ?? [undefined, undefined])
})

test('the waiting counts from the order, also if an earlier page has placed it', () => {
  const told = (orderedAt?: number): JobNews => ({ type: 'told', phase: 'queued', orderedAt })
  const { startedAt } = [{ type: 'started' } as const, told(40), told()].reduce(
    (job, news) => changeJob(job, news, 100),
    noJob,
  )
  expect(startedAt).toBe(40)
})

test('progress never runs backwards, and is measured from the end of the waiting', () => {
  const news = [
    { type: 'started' } as const,
    told('queued'),
    told('running', 40),
    told('running', 30),
    told('saving'),
  ]
  expect(after(news)).toMatchObject({ phase: 'saving', percent: 40, startedAt: 0, madeSince: 2 })
})

import { expect, test } from 'vitest'
import {
  type CloudFailure,
  expire,
  failSubmission,
  forgetMissing,
  interruptPreparation,
  interruptSubmission,
  noteMissing,
  postponeSaving,
  requestCancellation,
  settleMissing,
  summarizeRequest,
  takeReply,
  waitsToSave,
} from './task-changes.ts'
import type { GenerationTaskRecord, TaskResult } from './task-record.ts'

const CREATED = '2026-01-01T00:00:00.000Z'

function task(result: Partial<TaskResult> & Pick<TaskResult, 'status'>): GenerationTaskRecord {
  return {
    request_id: 'request-000000000001',
    project_id: 'default',
    directory: 'assets/node',
    kind: 'image',
    account: 'ann',
    status: result.status,
    result: { requestId: 'request-000000000001', model: 'm', prompt: '山', ...result },
    created_at: CREATED,
  }
}

const sent = task({ status: 'submitting' })

test.each<[string, GenerationTaskRecord, CloudFailure, string | undefined]>([
  ['a refusal', sent, { message: '余额不足', status: 402 }, 'failed'],
  ['a time-out of the cloud', sent, { message: '', status: 408 }, 'confirming'],
  ['a broken service', sent, { message: '', status: 503 }, 'confirming'],
  ['one that says it took nothing', sent, { message: '', status: 503, submissionNotStarted: true }, 'failed'],
  ['a web page in place of its answer', sent, { message: '', status: 502, blocked: true }, 'confirming'],
  ['a lost connection', sent, { message: 'terminated' }, 'confirming'],
  ['no connection', sent, { message: 'fetch failed', cause: { code: 'ECONNREFUSED' } }, 'failed'],
  ['no connection in Electron', sent, { message: 'net::ERR_INTERNET_DISCONNECTED' }, 'failed'],
  ['a connection lost in Electron', sent, { message: 'net::ERR_CONNECTION_RESET' }, 'confirming'],
  [
    'anything before the order left',
    task({ status: 'submitting', submissionPhase: 'preparing' }),
    { message: '' },
    'failed',
  ],
  ['news that a poll has overtaken', task({ status: 'running' }), { message: 'terminated' }, undefined],
])('after %s the order is known to have failed, or is asked about', (_what, order, error, status) => {
  expect(failSubmission(order, error)?.status).toBe(status)
})

test('a model’s own answer is put into words, and what was behind a failure is kept without its secrets', () => {
  const payload = { error: { code: 'invalid_image_format', message: 'see https://host/a?token=1' } }
  const refused = failSubmission(sent, { message: 'Bearer abcdef', status: 400, payload })
  expect(refused?.error).toContain('参考图片无法解析')
  expect(refused?.evidence).toEqual({ status: null, error: { message: '[credential]' } })
})

test.each<[string, CloudFailure]>([
  ['模型服务繁忙，请稍后重试', { message: 'Too many requests', status: 429 }],
  ['排队已满，请十分钟后再来', { message: '排队已满，请十分钟后再来', status: 429 }],
])('a busy service says “%s”', (words, error) => {
  expect(failSubmission(sent, error)).toMatchObject({ status: 'failed', error: words })
})

test.each<[from: TaskResult['status'], told: TaskResult['status'], next: string | undefined]>([
  ['confirming', 'queued', 'queued'],
  ['running', 'queued', undefined],
  ['saving', 'running', undefined],
  ['saving', 'succeeded', 'saving'],
  ['saving', 'expired', 'expired'],
  ['succeeded', 'failed', undefined],
])('a task that is %s and hears "%s" never goes back', (from, told, next) => {
  expect(takeReply(task({ status: from }), { status: told })?.status).toBe(next)
})

test('a job that failed in doubt is still followed, and can be cancelled', () => {
  const doubtful = task({ status: 'failed', parameters: { submissionUncertain: true } })
  expect(takeReply(doubtful, { status: 'running' })?.status).toBe('running')
  expect(requestCancellation(doubtful)).toMatchObject({ cancellationRequested: true })
})

test('what the cloud tells never replaces what only this device knows', () => {
  const fingerprint = 'f'.repeat(64)
  const known = task({ status: 'running', requestFingerprint: fingerprint, cancellationRequested: true })
  const told = {
    status: 'running',
    accessToken: 'secret',
    requestFingerprint: 'x',
    prompt: '',
    progress: 5,
  } as const
  const next = takeReply(known, told)
  expect(next).toMatchObject({
    requestFingerprint: fingerprint,
    prompt: '山',
    progress: 5,
    cancellationRequested: true,
  })
  expect(next).not.toHaveProperty('accessToken')
})

test('a job is settled as missing after ten minutes in which the cloud said nothing else', () => {
  const minutes = (count: number) => count * 60_000
  const missingFor = (count: number, order: GenerationTaskRecord) =>
    settleMissing({ ...order, result: { ...order.result, missing: { since: 0 } } }, minutes(count))
  expect(noteMissing(sent, minutes(11))).toMatchObject({ missing: { since: minutes(11) } })
  const early = { ...sent, result: { ...sent.result, missing: { since: minutes(90) } } }
  expect(noteMissing(early, minutes(90))).toBeUndefined()
  expect(noteMissing(early, minutes(30))).toMatchObject({ missing: { since: minutes(30) } }) // by a clock set back
  expect(settleMissing(sent, minutes(60))).toBeUndefined()
  expect(missingFor(9, sent)).toBeUndefined()
  expect(missingFor(10, sent)).toMatchObject({ status: 'failed', submissionUncertain: false })
  const unwanted = task({ status: 'confirming', cancellationRequested: true })
  expect(missingFor(10, unwanted)).toMatchObject({ status: 'cancelled', error: '' })
  expect(missingFor(10, task({ status: 'saving' }))).toBeUndefined()
  expect(
    forgetMissing({ ...sent, result: { ...sent.result, missing: { since: 0 } } })?.missing,
  ).toBeUndefined()
})

test('a job that the cloud has confirmed once never reads as free, and is taken up when it returns', () => {
  const running = task({ status: 'running', missing: { since: 0 }, chargedPoints: 0, reservedPoints: 2 })
  const lost = settleMissing(running, 600_000)!
  expect(lost).toMatchObject({
    status: 'failed',
    errorExplanation: { billing: '可能已经扣费，重新生成前请先查看积分记录。' },
  })
  expect([lost.chargedPoints, lost.reservedPoints]).toEqual([undefined, undefined])
  expect(takeReply(task(lost), { status: 'running' })).toMatchObject({ status: 'running' })
})

test('what was never sent is cancelled at once, and fails when the app has ended', () => {
  const preparing = { ...sent, result: summarizeRequest(sent.request_id, {}) }
  expect(requestCancellation(preparing)).toMatchObject({ status: 'cancelled', ok: true })
  expect(interruptPreparation(preparing)).toMatchObject({ status: 'failed', ok: false })
  expect(requestCancellation(sent)).toMatchObject({ status: 'submitting', cancellationRequested: true })
  expect(interruptPreparation(sent)).toBeUndefined()
  expect(interruptSubmission(sent)).toMatchObject({ status: 'confirming', submissionUncertain: true })
})

test('saving is tried again after growing pauses, and says what is in its way', () => {
  let saving = task({ status: 'saving' })
  const pauses = Array.from({ length: 22 }, () => {
    const result = postponeSaving(saving, { cause: { code: 'ENOSPC' } }, 0)!
    saving = { ...saving, result }
    return result.savingRetry!.at / 1000
  })
  expect(pauses.slice(0, 6)).toEqual([30, 60, 120, 240, 300, 300])
  expect(saving.result.savingRetry!.attempt).toBe(20)
  expect(saving.result.error).toContain('空间不足')
  const ten = 10 * 60_000
  expect([0, ten, -ten].map(now => waitsToSave(saving, now))).toEqual([true, false, false])
  expect(postponeSaving(task({ status: 'running' }), {}, 0)).toBeUndefined()
})

test.each([
  ['running', undefined, { billing: '可能已经扣费，重新生成前请先查看积分记录。' }],
  ['saving', 2, undefined],
] as const)(
  'a job that the cloud has dropped waits for no delivery, and has cost %s, %s',
  (status, cost, errorExplanation) => {
    const delivery = { target: 'desktop', status: 'pending' } as const
    const told = { status, delivery, chargedPoints: status === 'saving' ? 2 : 0 }
    const dropped = expire(task(told), { message: '任务已过期' })!
    expect(dropped).toMatchObject({ status: 'expired', error: '任务已过期', delivery: { status: 'expired' } })
    expect([dropped.chargedPoints, dropped.errorExplanation]).toEqual([cost, errorExplanation])
  },
)

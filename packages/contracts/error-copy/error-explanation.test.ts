/*
 * Pins the category and billing line that explainUserError picks for sample texts and contexts.
 * Two further tests cover the advice for a task whose end is unknown and the request ids that may
 * be passed on.
 */
import { expect, test } from 'vitest'
import { explainUserError, type ExplanationContext } from './error-explanation.ts'

// An empty billing string is expected wherever the row has no ended generation with a known
// charge. '12.50' comes back as 12.5 because the string is turned into a number.
test.each<[string, ExplanationContext, string, string]>([
  [
    '生成超过 30 分钟没有结果',
    { generationStatus: 'failed', chargedPoints: 0, reservedPoints: 20 },
    'result_timeout',
    '本次未扣积分，预扣积分已退还。',
  ],
  ['x', { failureStage: 'submission_uncertain', generationStatus: 'running' }, 'submission_uncertain', ''],
  ['未通过当前模型的内容审核', {}, 'content_moderation', ''],
  ['Invalid image data', {}, 'reference_invalid', ''],
  ['平台参数已变，阻止发送', {}, 'not_submitted', ''],
  ['邮箱或密码不正确', { status: 401 }, 'login_failed', ''],
  ['积分不足', {}, 'insufficient_points', ''],
  [
    'fetch failed',
    { generationStatus: 'expired', chargedPoints: '12.50' },
    'connection_interrupted',
    '本次已扣 12.5 积分。',
  ],
  ['时长必须大于 0', {}, 'invalid_input', ''],
  ['boom', { generationStatus: 'failed', chargedPoints: 0 }, 'generation_failed', '本次未扣积分。'],
  ['boom', {}, 'unknown', ''],
])('%s %o is %s', (text, context, category, billing) =>
  expect(explainUserError(text, context)).toMatchObject({ version: 1, category, billing }),
)

test('a task that may still be running is looked up, not repeated', () => {
  const { action, reason } = explainUserError('timeout（上游 Request id: abc）', { requestId: 'request-1' })
  expect(action).toBe('稍后查看同一任务的状态，不要重新生成，以免重复扣费。')
  expect(reason).toContain('无法判断模型是否已经完成')
})

test('only a well-formed request id is passed on', () => {
  // The pattern wants 8 to 100 characters; 'short-7' has seven, so the property is left off
  // altogether.
  expect(explainUserError('x', { requestId: 'short-7' })).not.toHaveProperty('requestId')
  expect(explainUserError('x', { requestId: 'request-1' })).toHaveProperty('requestId', 'request-1')
})

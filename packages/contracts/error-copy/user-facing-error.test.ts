/*
 * Checks userFacingError from two sides: the app's own messages must come through whole, even with
 * words that are otherwise hidden, while texts from outside must lose every technical or supplier
 * detail whatever the context. A table then fixes the wording for single combinations of text and
 * context. The messages in OWN are registered once for the whole file, whereas the channel words
 * are registered inside one test and taken back after it.
 */
import { beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { registerOwnMessages } from '#contracts/i18n/own-messages'
import { mediaErrorDiagnostic } from '#contracts/generation/media-error'
import { hasTechnicalDetails, registerChannelVocabulary } from './internal-details.ts'
import { userFacingError, type ErrorContext } from './user-facing-error.ts'

/**
 * The first four entries have no places to fill and are picked by position for the next test, so
 * new ones belong after them. They mention a provider, an API key, the cloud or a server, which
 * would get an outside text replaced.
 */
const OWN = {
  '请先在设置中填写供应商的 API Key': 'Enter the API key of the provider in the settings first',
  '供应商地址必须以 https:// 开头': 'The address of a provider begins with https://',
  '无法连接云端，请检查网络': 'The cloud cannot be reached. Check your network',
  '服务器正在维护，请稍后再试': 'The server is under maintenance. Try again later',
  '供应商“{0}”已停用': 'The provider “{0}” is turned off',
  '保存{0}失败：{1}': 'Saving {0} failed: {1}',
  '{0}：{1}': '{0}: {1}',
  '{0} 个文件': '{0, plural, one {# file} other {# files}}',
}
beforeAll(() => registerOwnMessages('en', () => OWN))

test.each(Object.keys(OWN).slice(0, 4))("the app's own message stays: %s", text =>
  expect(userFacingError(text, { status: 422 })).toBe(text),
)

// failure fills the template, so userFacingError sees only a plain string and has to find the
// template again. The value 'My cloud server' contains two internal words and must still be shown,
// because it stands inside an own message.
test.each([
  [msg`供应商“${'My cloud server'}”已停用`, '供应商“My cloud server”已停用'],
  [msg`保存${'海报 007.png'}失败：${'磁盘已满'}`, '保存海报 007.png失败：磁盘已满'],
])('and so does one with values in it', (message, shown) =>
  expect(userFacingError(failure(message))).toBe(shown),
)

// An English text leads back to its Chinese key with the values kept. 'strange files' resembles
// the plural form, but 'strange' is no number, so it ends as the general failure.
test.each([
  ['The provider “Ada” is turned off', '供应商“Ada”已停用'],
  ['3 files', '3 个文件'],
  ['strange files', '操作失败，请重试'],
])('of translations, “%s” is known as “%s”', (text, shown) => expect(userFacingError(text)).toBe(shown))

describe('what comes from outside shows no address, path, key or upstream word', () => {
  // The texts beginning with 保存图片失败 and the one with 供应商 have the shape of templates in OWN. They
  // make sure that a matching shape alone does not carry an address, a system error or an upstream
  // word to the user.
  const outside = [
    'connect ECONNREFUSED 10.0.0.3:8443',
    'getaddrinfo ENOTFOUND api.internal.example',
    'Error: upstream returned 502 Bad Gateway',
    'no available channel for model x in group default',
    'Incorrect API key provided: sk-abcd1234efgh5678',
    'TypeError: x is not a function\n    at run (/app/server/main.js:10:3)',
    "ENOENT: no such file or directory, open '/Users/ada/Secret.png'",
    String.raw`EPERM: operation not permitted, rename 'C:\Users\ada\a.png'`,
    '<html><title>504 Gateway Time-out</title></html>',
    '请求 https://relay.example/v1/images 失败',
    '调用失败（127.0.0.1:3000）',
    '读取 /home/ada/图片.png 出错',
    '渠道余额不足，请联系管理员',
    '上游模型通道繁忙',
    '令牌 sk-abcd1234efgh5678 已失效',
    '保存图片失败：connect ECONNREFUSED 10.0.0.3:8443',
    '保存图片失败：上游返回 500',
    '保存图片失败：database is locked',
    '供应商“https://relay.example”已停用',
    mediaErrorDiagnostic({ error: { code: 'E9', message: 'worker at 10.1.2.3 died' } }, '', 500).diagnostic,
  ]
  // Fifteen contexts, each tried with all twenty texts, since a status or generation state can
  // lead to a different rule.
  const contexts: ErrorContext[] = [
    {},
    ...[401, 403, 404, 422, 429, 500, 502].map(status => ({ status })),
    { submissionUncertain: true },
    { submissionNotStarted: true },
    ...['queued', 'running', 'failed', 'expired', 'cancelled'].map(generationStatus => ({
      generationStatus,
    })),
  ]
  test.each(outside)('%s', text => {
    for (const context of contexts) {
      const shown = userFacingError(text, context)
      expect(shown).toMatch(/^[^a-z]*$/) // Chinese copy, without a word of the original
      expect(shown).not.toMatch(/上游|渠道|云端|服务器|供应商/)
      expect(hasTechnicalDetails(shown)).toBe(false)
    }
  })
})

// Many rows depend on the order of the rules. 'Too Many Requests!' and 'slow down' share status
// 429, yet the first is recognised by its words before the rule for the status is reached.
test.each<[string, ErrorContext, string]>([
  ['当前操作未能完成，请稍后重试或联系Quorvex团队', {}, '操作失败，请重试'],
  ['本次已扣 12.5 积分；如需核对请联系Quorvex团队。', {}, '本次已扣 12.5 积分。'],
  ['邮箱或密码不正确', { status: 401 }, '邮箱或密码不正确'],
  ['登录状态已过期', { status: 401 }, '登录已过期，请重新登录'],
  ['Unauthorized', { status: 401 }, '请先登录'],
  ['Too Many Requests!', { status: 429 }, '模型服务繁忙，请稍后重试'],
  ['slow down', { status: 429 }, '请求过于频繁，请稍后再试'],
  [
    'read ECONNRESET',
    { generationStatus: 'running' },
    '暂时无法读取服务响应，请稍后查看状态；已有任务不会重复提交',
  ],
  [
    'read ECONNRESET',
    { submissionNotStarted: true },
    '本次生成尚未发送，按提示检查平台页面、账号或参数后再试。',
  ],
  // our own "try again later" must not make anybody pay twice
  [
    '服务器正在维护，请稍后再试',
    { generationStatus: 'running' },
    '正在确认生成结果，请稍后查看状态，不要重复提交',
  ],
  ['anything', { submissionUncertain: true }, '正在确认生成结果，请稍后查看状态，不要重复提交'],
  ['图片太小', {}, '图片太小'],
  ['', { status: 404 }, '资源暂时无法读取，请刷新后重试'],
])('“%s” %o', (text, context, shown) => expect(userFacingError(text, context)).toBe(shown))

// None of these holds a message string, so messageOf gives '' and no rule applies.
test.each([undefined, null, 7, [], { message: {} }])('takes anything: %s', value =>
  expect(userFacingError(value)).toBe('操作失败，请重试'),
)

test('the names of the channels that a build registers are hidden, and its copy replaces theirs', () => {
  const [refusal, full] = ['Moonlake 拒绝了这次请求', 'Moonlake 队列已满']
  // Before the registration the name is an ordinary word, and the Chinese text passes unchanged.
  expect(userFacingError(refusal)).toBe(refusal)
  registerChannelVocabulary(/moonlake/i, { [full]: '排队的人较多，请稍后再试' })
  // The vocabulary is state of the module, so it is reset even if an expectation fails; otherwise
  // later tests would see these words as internal.
  onTestFinished(() => registerChannelVocabulary(undefined))
  expect([refusal, full].map(text => userFacingError(text))).toEqual([
    '操作失败，请重试',
    '排队的人较多，请稍后再试',
  ])
})

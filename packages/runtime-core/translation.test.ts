/*
 * Checks how the language of a request is chosen, kept across waits and used to word replies. The
 * expected texts come from the real locale catalogs, so a changed translation shows up here. No
 * test sets another fallback, which is why work outside runWithLocale() speaks zh-CN.
 */
import { setTimeout } from 'node:timers/promises'
import { describe, expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { withReplyLanguage } from './reply-language.ts'
import {
  canonicalErrorMessage,
  getLocale,
  localizeErrorResponse,
  resolveRequestLocale,
  runWithLocale,
  t,
  translate,
} from './translation.ts'

const errorIn = (language: string, error: string, status = 422) =>
  (localizeErrorResponse({ error }, status, language) as { error: string }).error

const translateIn = (locale: string, key: string) => runWithLocale(locale, () => translate(key))

// Weight decides before order: in `de;q=0.5, ja` the missing weight counts as 1, so ja wins, and
// q=0 drops a language altogether. A header that leaves no usable language gives en, while an
// empty one takes the fallback.
test.each([
  ['zh-HK, zh;q=0.5', 'zh-TW'],
  ['zh-SG', 'zh-CN'],
  ['de;q=0.5, ja', 'ja'],
  ['ja;q=0, en;q=0.1', 'en'],
  ['xx-YY', 'en'],
  ['*', 'en'],
  ['', 'zh-CN'],
])('a request for “%s” is answered in %s', (header, locale) =>
  expect(resolveRequestLocale(header)).toBe(locale),
)

test('concurrent requests keep their languages across waits', async () => {
  const answer = async (wait: number) => {
    await setTimeout(wait)
    return `${getLocale()} ${translate('请先登录')}`
  }
  // The English answer resumes first, while the Japanese one still waits. Were the locale a plain
  // variable, the second call would have overwritten the first and both would answer in English.
  const answers = Promise.all([runWithLocale('ja', () => answer(5)), runWithLocale('en', () => answer(1))])
  expect(await answers).toEqual(['ja 先にログインしてください', 'en Please sign in first'])
  expect(runWithLocale('en', () => t`本次已扣 ${3} 积分。`)).toBe('3 credits were charged.')
})

describe('an error reply', () => {
  test.each([
    ['ja', 'ファイルが存在しません'],
    ['en-GB', "The file doesn't exist"],
    ['zh-TW', '檔案不存在'],
    ['zh-CN', '文件不存在'],
  ])('arrives in %s', (language, text) => expect(errorIn(language, '文件不存在')).toBe(text))

  test('is found in its older wording too', () =>
    expect(errorIn('en', '客户端已断开')).toBe(translateIn('en', '应用已断开')))

  test('keeps its values in every language, also when it was translated before', () => {
    // Just the finished sentence reaches errorIn(), so 12.5 has to be recovered from it before the
    // Japanese text can be filled.
    const { message } = failure(msg`本次已扣 ${12.5} 积分。`)
    expect(errorIn('ja', message)).toBe('12.5 クレジットを使用しました。')
    expect(errorIn('ja', '12.5 credits were charged.')).toBe('12.5 クレジットを使用しました。')
  })

  // A Chinese text without a translation becomes the general failure in ja but stays as it is in
  // zh-TW. In the last row the bracketed detail is cut out first, which leaves a key that the
  // catalog has.
  test.each([
    ['en', 'connect ECONNREFUSED 10.0.0.3:443', "That didn't work. Please try again."],
    ['zh-CN', '请求 https://relay.example 失败', '操作失败，请重试'],
    ['ja', '一个没有译文的错误', '操作に失敗しました。もう一度お試しください。'],
    ['zh-TW', '一个没有译文的错误', '一个没有译文的错误'],
    ['en', '当前模型不支持生成模式 x', "The current model doesn't support this generation mode"],
    [
      'en',
      '当前模型不支持这个参考视频编码（hevc 10 bit），请转换后重新上传',
      "The current model doesn't support this reference video encoding. Convert it and upload it again.",
    ],
  ])('in %s words “%s” from outside', (language, error, shown) =>
    expect(errorIn(language, error)).toBe(shown),
  )

  test('is told from a success by its status, its `ok` or its task', () => {
    const error = '请先登录'
    const explained = { errorExplanation: { summary: '操作失败，请重试' } }
    const inEnglish = (body: object) => localizeErrorResponse(body, 200, 'en')
    expect(inEnglish({ error })).toEqual({ error })
    expect(inEnglish({ error, ok: false })).toMatchObject({ error: 'Please sign in first' })
    const failed = "That didn't work. Please try again."
    // A task state together with a summary marks a failed task even at status 200: the summary
    // replaces `error` and is then translated. Without the state, as in the next case, `error`
    // stays as it came.
    expect(inEnglish({ error: 'x', status: 'failed', ...explained })).toMatchObject({ error: failed })
    expect(inEnglish({ error, ...explained })).toEqual({ error, errorExplanation: { summary: failed } })
    expect(localizeErrorResponse([error], 500, 'en')).toEqual([error])
  })

  test("keeps a model's explanation unless it tells too much", () => {
    const explain = (reason: string) => ({
      errorExplanation: { source: 'ai', summary: '请先登录', reason, action: 'Wait a little' },
    })
    expect(localizeErrorResponse(explain('Too dark'), 200, 'en')).toMatchObject({
      errorExplanation: { reason: 'Too dark', action: 'Wait a little' },
    })
    // One telling field is enough to replace both: the translated summary becomes the reason, and
    // the action is emptied.
    expect(localizeErrorResponse(explain('The upstream gateway is down'), 200, 'en')).toMatchObject({
      errorExplanation: { reason: 'Please sign in first', action: '' },
    })
  })
})

test('the key behind a stored translation is found', () => {
  expect(canonicalErrorMessage('檔案不存在', 'zh-TW')).toBe('文件不存在')
  // Without a language the search covers the current one, zh-CN here, and en, which is part of
  // every search.
  expect(canonicalErrorMessage('3 credits were charged.')).toBe('本次已扣 3 积分。')
  expect(canonicalErrorMessage('no such text')).toBe('no such text')
})

test('the rule for the language of replies is added once', () => {
  const prompt = withReplyLanguage(' You draw. ')
  expect(prompt).toMatch(/^You draw\.\n\n\S+$/)
  expect(withReplyLanguage(prompt)).toBe(prompt)
})

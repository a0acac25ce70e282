// @vitest-environment node
import { beforeAll, expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import { hasInternalErrorDetails } from '#contracts/error-copy/internal-details'
import { normalizeUserErrorCopy } from '#contracts/error-copy/legacy-copy'
import { SUPPORTED_LANGUAGES } from '#contracts/i18n/languages'
import { msg } from '#contracts/i18n/message'
import { loadMessageCatalog, setMessageLanguage, translateUi, messageCatalog } from './message-runtime.ts'
import { loadShellCatalog } from './shell-texts.ts'
import { userErrorText } from './user-error-text.ts'

const languages = SUPPORTED_LANGUAGES.map(({ code }) => code)
beforeAll(() => Promise.all(languages.flatMap(code => [loadMessageCatalog(code), loadShellCatalog(code)])))

/** What earlier releases and the cloud said of their insides has a successor, and so has a text that they all had. */
function currentText(key: string) {
  const text = normalizeUserErrorCopy(key)
  return text === '生成未完成，预扣积分已退还。' ? '生成未完成，请查看任务记录。' : text
}

test.each(languages)('as errors, all texts of the app keep their own words in %s', language => {
  setMessageLanguage(language)
  const keys = Object.keys(messageCatalog('en')!).filter(key => !key.includes('{'))
  expect(keys.length).toBeGreaterThan(3000)
  const expected = keys.map(key => translateUi(currentText(key)))
  expect(keys.map(key => userErrorText(key))).toEqual(expected)

  // the local server has translated them already, and they may hold the language's word for "server"
  const replies = expected.filter(hasInternalErrorDetails)
  expect(replies.map(reply => userErrorText(reply))).toEqual(replies)
})

test.each(languages)('as an error, a text keeps the name in it in %s', language => {
  setMessageLanguage(language)
  const names = ['Cloud 7', 'server.log', 'film.ts', 'my main.js']
  const messages = names.flatMap(name => [
    msg`没有能打开“${name}”的编辑器`,
    msg`请填写「${name}」`,
    msg`${name}：文件不能为空`,
  ])
  const shown = messages.map(message => translateUi(message))
  expect(messages.map(message => userErrorText(failure(message)))).toEqual(shown)
  expect(shown.map(reply => userErrorText(reply))).toEqual(shown)
})

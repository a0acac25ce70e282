/*
 * Runs one list of failures through `toolFailureText` under two locales and compares the whole
 * arrays, so the list keeps its order: the app's own messages first, quoted ones after.
 */
import { expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { runWithLocale } from '#runtime-core/translation'
import { toolFailureText } from './tool-failure.ts'

test('a failed tool speaks the language of its chat, and quotes others as they are', () => {
  const foreign = [
    'spawn ENOENT',
    "src/client.ts:3 Cannot find name 'clients' on this machine",
    'Invalid arguments for node:prepareImageIntent:\n- providerId: required, expected string',
  ]
  // `undefined` has no message to read, so it must give the translated general sentence.
  const failures = [failure(msg`节点不存在：${'client'}`), undefined, ...foreign.map(text => new Error(text))]
  for (const [locale, own] of [
    ['en', ['There is no such node: client', 'The tool failed']],
    ['zh-CN', ['节点不存在：client', '工具执行失败']],
  ] as const)
    expect(runWithLocale(locale, () => failures.map(toolFailureText))).toEqual([...own, ...foreign])
})

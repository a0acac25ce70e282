import { expect, test } from 'vitest'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { runWithLocale } from '#runtime-core/translation'
import { toolFailureText } from './tool-failure.ts'

test('a failed tool speaks the language of its chat, and quotes others as they are', () => {
  const failures = [failure(msg`节点不存在：${'fox'}`), new Error('spawn ENOENT'), undefined]
  expect(runWithLocale('en', () => failures.map(toolFailureText))).toEqual([
    'There is no such node: fox',
    'spawn ENOENT',
    'The tool failed',
  ])
})

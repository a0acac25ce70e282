/*
 * Checks that a script with broken syntax is refused and that a sound one is merely compiled.
 */
import { expect, test } from 'vitest'
import { assertAcceptable } from './incoming-script.ts'

const check = (text: string) => assertAcceptable('ext', 'ext-a', { bytes: Buffer.from(text), text })

test('a script that no page could read is refused, and none is run', () => {
  expect(() => check("quorvexExts['ext-a'] = { load( }")).toThrow('脚本有语法错误')
  // If the script were run, its throw would fail the test.
  check("quorvexExts['ext-a'] = {}; throw new Error('run')")
})

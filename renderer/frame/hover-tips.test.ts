/*
 * Tests how a tip splits: a small letter is no key, and 41 characters are one too many.
 */
import { expect, test } from 'vitest'
import { splitTip } from './hover-tips.ts'

test.each([
  ['Save (⌘S)', 'Save', '⌘S'],
  ['移动（V）', '移动', 'V'],
  ['撤销，Ctrl+Shift+Z', '撤销', 'Ctrl+Shift+Z'],
  ['Version (b)', 'Version (b)', ''],
  [`${'x'.repeat(36)} (⌘S)`, `${'x'.repeat(36)} (⌘S)`, ''],
])('%s', (text, label, key) => expect(splitTip(text)).toEqual({ label, key }))

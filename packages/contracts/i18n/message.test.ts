/*
 * Follows a text from template to key, catalog entry and filled sentence, then the way back from a
 * sentence to its values. The last two tables pin the wording rules, which rewrite keys and
 * looked-up translations depending on key and language.
 */
import { expect, test } from 'vitest'
import { fillPlain, fillText, lookUp, msg } from './message.ts'
import { numericMessageValues } from './templates.ts'
import { applyTextRules, canonicalCustomerKey } from './wording.ts'

test('a template carries its values and survives every literal character', () => {
  expect(msg`保存${'图'}失败`).toEqual({ id: '保存{0}失败', values: { 0: '图' } })
  // The key holds the literal quotes and braces in ICU quoting, so parsing gives them back and
  // only {0} is filled.
  expect(fillPlain(msg`it's {} and {${1}}'`)).toBe("it's {} and {1}'")
})

test('only Chinese readers fall back to the key instead of English', () => {
  const catalogs = { en: { 保存: 'Save' }, ja: {} } as Record<string, Record<string, string>>
  const inLanguage = (language: string) => lookUp('保存', language, code => catalogs[code])
  // An empty catalog sends ja to English, while zh-TW, with no catalog at all, still gets the key.
  expect(['ja', 'en', 'zh-TW', 'zh-CN'].map(inLanguage)).toEqual(['Save', 'Save', '保存', '保存'])
})

test('a text is filled as well as its translation allows', () => {
  const files = '{0, plural, one {# file} other {# files}}'
  expect([1, 3].map(count => fillText(files, '{0} 个文件', { 0: count }, 'en'))).toEqual([
    '1 file',
    '3 files',
  ])
  expect(fillText('{0, plural, other {# فایل}}', '{0} 个文件', { 0: 3 }, 'fa')).toBe('3 فایل')
  // The translation breaks off and cannot be parsed, so the key is formatted instead.
  expect(fillText('{0, plural, one {', '{0} 个文件', { 0: 2 }, 'en')).toBe('2 个文件')
  // Text and key both fail to parse here; plain replacement then turns null into nothing and
  // leaves {b}, which has no value.
  expect(fillText('{a} {', '{a} {b} {', { a: null }, 'en')).toBe(' {b} {')
  expect(fillText("'{'", "'{'", {}, 'en')).toBe("'{'")
})

// A repeated place must hold the same text, so 1 and 2 for {a} give undefined.
test.each([
  ['等待 {n} 秒', '等待 15 秒', { n: 15 }],
  ['等待 {n} 秒', '等待十五秒', undefined],
  ['比例 {r}', '比例 16:9', { r: '16:9' }],
  ['支持 {formats}', '支持 PNG、JPEG', { formats: 'PNG、JPEG' }],
  ['支持 {formats}', '支持 EXE', undefined],
  ['{a} 到 {a}', '1 到 2', undefined],
  ['没有位置', '没有位置', undefined],
  ['{0, plural, one {# file} other {# files}}', '3 files', { 0: 3 }],
])('%s in “%s”', (template, text, values) => expect(numericMessageValues(template, text)).toEqual(values))

test.each([
  ['desktop.client.title', 'desktop.client.title'],
  ['请更新桌面客户端', '请更新桌面应用'],
  ['MCP 客户端', 'MCP 客户端'],
  ['本机 Agent 在这台电脑', '此设备上的 Agent 在此设备'],
  ['Restart your computer', 'Restart this device'],
  ['This computer', 'This device'],
])('the key “%s” is “%s” today', (key, today) => expect(canonicalCustomerKey(key)).toBe(today))

// Fixed texts ignore the catalog's wording in zh-CN, but a zh-TW text that differs from its key
// stays as stored.
test.each([
  ['x', 'The server is busy', 'en', 'The online service is busy'],
  ['MCP', 'The server is busy', 'en', 'The server is busy'],
  ['供应商设置', 'Provider settings', 'en', 'model service settings'],
  ['x', '服务器忙', 'zh-CN', '在线服务忙'],
  ['x', 'server', 'ja', 'server'],
  ['此接口仅在桌面应用中可用', '…', 'zh-CN', '此功能仅在桌面应用中可用'],
  ['此接口仅在桌面应用中可用', '此功能僅在桌面應用程式中可用', 'zh-TW', '此功能僅在桌面應用程式中可用'],
  ['更新应用', '更新する', 'ja', '更新する'],
])('of “%s” “%s” reads in %s “%s”', (key, text, language, shown) =>
  expect(applyTextRules(key, text, language)).toBe(shown),
)

/*
 * Puts made-up script headers through the reading of a declaration, and settings through the
 * checks made against it. The first two tables hold headers and field lists that must be refused,
 * each recognised by a piece of its message. One accepted declaration is read while the file
 * loads, and the tests after it share its fields, so an error there fails the whole file instead
 * of one test.
 */
import { expect, test } from 'vitest'
import { carriedNodeConfig, checkedNodeConfig } from './node-config.ts'
import { readConfigDeclaration } from './node-declaration.ts'

/**
 * Each argument becomes one entry of the config array in a header comment, so these cases take the
 * same path through JSON as a script does.
 */
const declare = (...config: unknown[]) =>
  readConfigDeclaration(`/*! quorvexNode:${JSON.stringify({ config })} */`)
const field = (more: object) => ({ key: 'a', label: 'A', ...more })

test.each([
  ['/*! quorvexNode:{"config":[]}', '缺少结尾'],
  ['/*! quorvexNode:{ */', '不是合法 JSON'],
  ['/*! quorvexNode:{"version":"1.0.0"} */', '缺少 config 数组'],
])('the header %s is refused', (script, words) => expect(() => readConfigDeclaration(script)).toThrow(words))

// The 25 empty entries fail on their number before one of them is looked at. The options 'x' and '
// x' clash because values are trimmed before they are compared.
test.each([
  [Array(25).fill({}), '不能超过 24 个'],
  [['a'], '格式无效'],
  [[{}], 'key 无效：(空)'],
  [[field({}), field({})], '重复声明'],
  [[field({ label: ' ' })], '缺少 label'],
  [[field({ type: 'constructor' })], 'type 只能是'],
  [[field({ type: 'select' })], '必须给出 options'],
  [[field({ type: 'select', options: [{ value: 'x' }, { value: ' x' }] })], 'options 无效'],
  [[field({ type: 'number', max: 'many' })], 'max 需要是数字'],
  [[field({ type: 'number', min: '2', max: 1 })], 'min 大于 max'],
  [[field({ maxLength: 2001 })], 'maxLength'],
])('the fields %j are refused', (fields, words) => expect(() => declare(...fields)).toThrow(words))

/**
 * The default 99 lies above max 20 and is still accepted here: reading a declaration doesn't hold
 * a default against the limits.
 */
const { fields, droppedSecretFields } = declare(
  { key: 'title', label: 'Title', required: true, maxLength: 5, default: 'Hi' },
  { key: 'size', label: 'Size', type: 'number', min: null, max: 20, default: 99 },
  { key: 'tone', label: 'Tone', type: 'select', options: [{ value: 'warm' }], default: 'warm' },
  { key: 'loud', label: 'Loud', type: 'boolean' },
  { key: 'token', type: 'Password' },
  { secret: true },
)

test('secrets are left out, and a new version keeps the values that still fit', () => {
  expect(droppedSecretFields).toEqual(['token', '(未命名)'])
  // 'Too long' has 8 characters where 5 are allowed, so the default 'Hi' takes its place. Size 30
  // and the default 99 both exceed 20, which leaves null. The undeclared token is dropped without
  // an error.
  const kept = carriedNodeConfig(fields, { title: 'Too long', size: 30, loud: true, token: 'x' })
  expect(kept).toEqual({ title: 'Hi', size: null, tone: 'warm', loud: true })
  expect(checkedNodeConfig(fields, { size: '12' })).toEqual({
    title: 'Hi',
    size: 12,
    tone: 'warm',
    loud: false,
  })
})

// The last two cases give a size because leaving it out would bring in the default 99, which is
// refused before tone or loud is reached.
test.each([
  [[], '配置内容格式无效'],
  [{ token: 'x' }, '不在插件的声明里'],
  [{ title: ' ' }, '请填写「Title」'],
  [{ title: 'Too long' }, '不能超过 5 个字符'],
  [{ size: 'big' }, '需要是数字'],
  [{ size: 21 }, '不能大于 20'],
  [{ size: 1, tone: 'cold' }, '不在可选范围内'],
  [{ size: 1, loud: 'yes' }, '需要是开关值'],
])('the settings %j are refused', (given, words) =>
  expect(() => checkedNodeConfig(fields, given)).toThrow(words),
)

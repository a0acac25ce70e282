import { failure, StatusError } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord, type JsonRecord } from '#contracts/json'
import type { PluginConfigField } from '#contracts/plugins/node-plugin'
import { t } from '#runtime-core/translation'

/** The settings that the user wants to save, with every declared field in them; or the first reason against them. */
export function checkedNodeConfig(fields: readonly PluginConfigField[], given: unknown = {}): JsonRecord {
  if (!fields.length) throw failure('该插件没有声明配置项')
  if (!isRecord(given)) throw failure('配置内容格式无效')
  const unknown = Object.keys(given).find(key => !fields.some(field => field.key === key))
  if (unknown !== undefined) throw failure(msg`配置项 ${unknown} 不在插件的声明里`)
  return configOf(fields, field =>
    checkedValue(field, Object.hasOwn(given, field.key) ? given[field.key] : field.default),
  )
}

/** The settings of a new version: what the user had chosen and still fits, and defaults for the rest. */
export const carriedNodeConfig = (fields: readonly PluginConfigField[], before: JsonRecord) =>
  configOf(fields, field => {
    const kept = Object.hasOwn(before, field.key) ? fittingValue(field, before[field.key]) : undefined
    return kept !== undefined ? kept : (fittingValue(field, field.default) ?? EMPTY[field.type])
  })

const configOf = (fields: readonly PluginConfigField[], valueOf: (field: PluginConfigField) => unknown) =>
  Object.fromEntries(fields.map(field => [field.key, valueOf(field)]))

const EMPTY = { boolean: false, number: null, string: '', select: '' }

function fittingValue(field: PluginConfigField, value: unknown) {
  try {
    return checkedValue(field, value)
  } catch (error) {
    if (error instanceof StatusError) return undefined
    throw error
  }
}

function checkedValue(field: PluginConfigField, value: unknown) {
  const { type, label, required, options = [], min = -Infinity, max = Infinity, maxLength = 500 } = field
  if (type === 'boolean') {
    if (typeof value === 'boolean' || value == null || value === '') return value === true
    throw failure(msg`「${label}」需要是开关值`)
  }
  const text = String(value ?? '').trim()
  // worded here: its few characters are too little to be known as ours on the way out
  if (!text && required) throw failure(t`请填写「${label}」`)
  if (!text) return EMPTY[type]
  if (type === 'number') {
    const number = Number(text)
    if (!Number.isFinite(number)) throw failure(msg`「${label}」需要是数字`)
    if (number < min) throw failure(msg`「${label}」不能小于 ${min}`)
    if (number > max) throw failure(msg`「${label}」不能大于 ${max}`)
    return number
  }
  if (type === 'select' && !options.some(option => option.value === text))
    throw failure(msg`「${label}」的取值不在可选范围内`)
  if (type === 'string' && text.length > maxLength)
    throw failure(msg`「${label}」不能超过 ${maxLength} 个字符`)
  return text
}

import { failure, StatusError } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord, type JsonRecord } from '#contracts/json'
import type { ExtFormField } from '#contracts/plugins/file-extension'
import { translate } from '#runtime-core/translation'

/** A viewer's settings: those that are stored, over the defaults of its form. */
export const withExtDefaults = (fields: readonly ExtFormField[], stored?: unknown): JsonRecord => ({
  ...Object.fromEntries(fields.map(field => [field.field, field.default])),
  ...(isRecord(stored) && stored),
})

/** The settings that the user wants to save, with the defaults filled in; or the first reason against them. */
export function checkedExtConfig(fields: readonly ExtFormField[], given: unknown = {}) {
  if (!isRecord(given)) throw failure('扩展配置必须是对象')
  const unknown = Object.keys(given).find(key => !fields.some(({ field }) => field === key))
  if (unknown !== undefined) throw failure(msg`配置项 ${unknown} 不在扩展的声明里`)
  const config = withExtDefaults(fields, given)
  for (const field of fields) if (config[field.field] != null) assertValue(field, config[field.field])
  if (Buffer.byteLength(JSON.stringify(config)) > 64 * 1024) throw failure('扩展配置过大', 413)
  return config
}

/** The settings of a new version: the old ones if all of them still fit, else its defaults. */
export function carriedExtConfig(fields: readonly ExtFormField[], before: unknown) {
  try {
    return checkedExtConfig(fields, before)
  } catch (error) {
    if (error instanceof StatusError) return withExtDefaults(fields)
    throw error
  }
}

function assertValue({ type, props: { min, max }, ...field }: ExtFormField, value: unknown) {
  const title = translate(field.title)
  if (type === 'switch' && typeof value !== 'boolean') throw failure(msg`「${title}」必须是开关值`)
  if (type !== 'inputNumber') return
  if (typeof value !== 'number' || !Number.isFinite(value)) throw failure(msg`「${title}」必须是数字`)
  if (typeof min === 'number' && value < min) throw failure(msg`「${title}」不能小于 ${min}`)
  if (typeof max === 'number' && value > max) throw failure(msg`「${title}」不能大于 ${max}`)
}

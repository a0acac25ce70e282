/*
 * Finds the JSON that a node script carries in a marked comment and turns it into checked field
 * descriptions. The entries are taken out of the comment first; each is then either set aside by
 * name as a secret or built into a field, with a function for its type adding the limits. A script
 * without the marker yields no fields, whereas a faulty declaration throws at its first fault, so
 * callers never get half a list.
 */
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord, type JsonRecord } from '#contracts/json'
import type { PluginConfigField } from '#contracts/plugins/node-plugin'
import { translate } from '#runtime-core/translation'

const MARKER = '/*! quorvexNode:'

/** The settings that a node plug-in asks for. Secrets are left out: settings lie in the project, in the clear. */
export function readConfigDeclaration(script: string) {
  const fields: PluginConfigField[] = []
  const droppedSecretFields: string[] = []
  for (const entry of declaredEntries(script)) {
    if (!isRecord(entry)) throw failure('插件配置项格式无效')
    // This comes before the field checks, so a secret needs neither a valid key nor a label. Case
    // doesn't matter: 'Password' counts too.
    if (entry.secret === true || cut(entry.type).toLowerCase() === 'password')
      droppedSecretFields.push(cut(entry.key) || translate('(未命名)'))
    else fields.push(fieldOf(entry, fields))
  }
  return { fields, droppedSecretFields }
}

function declaredEntries(script: string): unknown[] {
  // The marker must lie within the first 65,536 characters. Its end is sought in the full script,
  // so a declaration may run past that point.
  const start = script.slice(0, 65_536).indexOf(MARKER)
  if (start < 0) return []
  const end = script.indexOf('*/', start + MARKER.length)
  if (end < 0) throw failure('插件配置声明缺少结尾的 */')
  let header: unknown
  try {
    header = JSON.parse(script.slice(start + MARKER.length, end))
  } catch (cause) {
    throw failure('插件配置声明不是合法 JSON', 422, { cause })
  }
  if (!isRecord(header) || !Array.isArray(header.config)) throw failure('插件配置声明缺少 config 数组')
  if (header.config.length > 24) throw failure('插件配置项不能超过 24 个')
  return header.config
}

function fieldOf(entry: JsonRecord, earlier: readonly PluginConfigField[]): PluginConfigField {
  const key = cut(entry.key)
  // One letter and up to 40 more word characters. A leading underscore is ruled out, so a key such
  // as __proto__ can't get in.
  if (!/^[a-zA-Z]\w{0,40}$/.test(key)) throw failure(msg`插件配置项的 key 无效：${key || translate('(空)')}`)
  // Only accepted fields are in `earlier`, so a key that a dropped secret used is still free.
  if (earlier.some(field => field.key === key)) throw failure(msg`插件配置项 ${key} 重复声明`)
  const label = cut(entry.label, 60)
  if (!label) throw failure(msg`插件配置项 ${key} 缺少 label`)
  const type = (cut(entry.type) || 'string') as PluginConfigField['type']
  // The cast above proves nothing; this line does. An inherited name such as 'constructor' would
  // pass an `in` check but is no own key of the table.
  if (!Object.hasOwn(limitsByType, type))
    throw failure(msg`插件配置项 ${key} 的 type 只能是 string / number / boolean / select`)
  const placeholder = cut(entry.placeholder, 120)
  const description = cut(entry.description, 200)
  // The default is passed on as it was written, null included. It meets the limits only when
  // settings are worked out from these fields.
  return {
    key,
    label,
    type,
    required: entry.required === true,
    ...limitsByType[type](entry, key),
    ...('default' in entry && { default: entry.default }),
    ...(placeholder && { placeholder }),
    ...(description && { description }),
  }
}

type Limits = (entry: JsonRecord, key: string) => Partial<PluginConfigField>

const limitsByType: Record<PluginConfigField['type'], Limits> = {
  boolean: () => ({}),

  string(entry, key) {
    // Missing or null means 500, while an empty string becomes 0 and is refused.
    const maxLength = Number(entry.maxLength ?? 500)
    if (!Number.isInteger(maxLength) || maxLength < 1 || maxLength > 2000)
      throw failure(msg`插件配置项 ${key} 的 maxLength 需要在 1 到 2000 之间`)
    return { maxLength }
  },

  number(entry, key) {
    const bounds: Pick<PluginConfigField, 'min' | 'max'> = {}
    for (const bound of ['min', 'max'] as const) {
      if (entry[bound] == null || entry[bound] === '') continue
      // `cut` gives '' for blank text and for values such as true or a list. Number('') would be 0
      // and pass as a bound, so NaN takes its place and the next line refuses it.
      bounds[bound] = Number(cut(entry[bound]) || NaN)
      if (!Number.isFinite(bounds[bound])) throw failure(msg`插件配置项 ${key} 的 ${bound} 需要是数字`)
    }
    // The infinities serve the comparison only; a bound that wasn't declared stays out of the
    // result.
    const { min = -Infinity, max = Infinity } = bounds
    if (min > max) throw failure(msg`插件配置项 ${key} 的 min 大于 max`)
    return bounds
  },

  select(entry, key) {
    // Options after the fiftieth are dropped without an error. A bare option such as 'warm' serves
    // as both value and label.
    const declared: unknown[] = Array.isArray(entry.options) ? entry.options.slice(0, 50) : []
    const options = declared.map(option => {
      const { value, label } = isRecord(option) ? option : { value: option, label: '' }
      return { value: cut(value, 120), label: cut(label, 60) || cut(value, 120) }
    })
    // Compared after trimming and cutting to 120 characters, so two long values that differ only
    // after that count as duplicates.
    const values = new Set(options.map(({ value }) => value))
    if (values.has('') || values.size < options.length) throw failure(msg`插件配置项 ${key} 的 options 无效`)
    if (!options.length) throw failure(msg`插件配置项 ${key} 是下拉选择，必须给出 options`)
    return { options }
  },
}

/**
 * Text is trimmed before it is cut; without `longest` it keeps its full length.
 */
const cut = (value: unknown, longest?: number) =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim().slice(0, longest) : ''

import { isRecord, type JsonRecord } from '#contracts/json'
import {
  extFormFields,
  type ExtFormField,
  type FileExtensionDescriptor,
} from '#contracts/plugins/file-extension'
import type { InstalledNodePlugin, PluginConfigField } from '#contracts/plugins/node-plugin'
import type { PluginKind } from '#contracts/plugins/plugin-script'

/** A plug-in of either kind, as the settings show it. */
export type PluginRow = {
  kind: PluginKind
  name: string
  displayName: string
  version: string
  author: string
  enabled: boolean
  builtin: boolean
  /** Its script isn't the one that the user has agreed to: it stays off until they do. */
  changed: boolean
  /** The suffixes that a viewer opens. */
  extensions?: string[]
  loadError?: string
  fields: SettingField[]
  config: JsonRecord
}

export type SettingField = Omit<PluginConfigField, 'required' | 'options'> & {
  options?: { value: string | number; label: string }[]
  step?: number
}

export const nodeRow = (entry: InstalledNodePlugin): PluginRow => ({
  ...entry,
  kind: 'node',
  fields: entry.configRules,
})

export const extRow = (entry: FileExtensionDescriptor): PluginRow => ({
  ...entry,
  kind: 'ext',
  fields: extFormFields(entry.configRules).flatMap(field => settingOf(field) ?? []),
})

/** A viewer's form may name any kind of input. A setting that none of ours could hold keeps its value, unseen. */
function settingOf({
  field: key,
  title: label,
  type,
  props,
  options,
  ...rule
}: ExtFormField): SettingField | undefined {
  const number = (value: unknown) => (typeof value === 'number' ? value : undefined)
  const held = typeof (rule.default ?? '')
  if (type === 'switch' || held === 'boolean') return { key, label, type: 'boolean' }
  if (held === 'object') return undefined
  if (Array.isArray(options)) {
    const choices = options.filter(isRecord).map(({ value, label }) => ({
      value: number(value) ?? String(value),
      label: String(label ?? value),
    }))
    return { key, label, type: 'select', options: choices }
  }
  if (type !== 'inputNumber' && held !== 'number') return { key, label, type: 'string' }
  return {
    key,
    label,
    type: 'number',
    min: number(props.min),
    max: number(props.max),
    step: number(props.step),
  }
}

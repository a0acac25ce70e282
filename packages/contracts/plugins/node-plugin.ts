import { addressOf } from '#contracts/api/address'
import { pluginFilesApi } from '#contracts/api/plugins'
import type { JsonRecord } from '#contracts/json'

/** A setting that a node plug-in declares in its header. */
export type PluginConfigField = {
  key: string
  label: string
  type: 'string' | 'number' | 'boolean' | 'select'
  required: boolean
  options?: { value: string; label: string }[]
  min?: number
  max?: number
  maxLength?: number
  default?: unknown
  placeholder?: string
  description?: string
}

/** What a project keeps of an installed node plug-in beside its script. */
export type NodePluginRecord = {
  name: string
  displayName: string
  author: string
  version: string
  enabled: boolean
  configRules: PluginConfigField[]
  config: JsonRecord
}

/** `changed`: the script isn't the one that the user has agreed to. It doesn't run, so the plug-in is off. */
export type InstalledNodePlugin = NodePluginRecord & { url: string; builtin: false; changed: boolean }

/** A row of the list of node kinds. */
export type NodePluginEntry =
  InstalledNodePlugin | { name: string; displayName: string; url: string; builtin: true }

export const validNodeName = (name: unknown): name is string =>
  typeof name === 'string' && /^[a-z][a-zA-Z\d]{1,40}$/.test(name)

/** The name that a plug-in gets from its file: "my-node.umd.js" is "mynode". */
export const nodeNameOfFile = (fileName: string) =>
  fileName
    .slice(0, 128)
    .replace(/\.umd\.js$/i, '')
    .replace(/[^a-zA-Z\d]/g, '')

export const nodeScriptUrl = (name: string) => addressOf(pluginFilesApi.node, { name })

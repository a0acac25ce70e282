import type { JsonRecord } from '#contracts/json'
import type { FileExtensionDescriptor } from '#contracts/plugins/file-extension'
import type { NodePluginEntry } from '#contracts/plugins/node-plugin'
import { get, post, text } from './endpoint.ts'

/** As these routes have always answered. */
type Answer<Data> = { code: 200; data: Data }

/** The script itself, or where it can be fetched. `force` also replaces a newer version. */
type NewPlugin = { name?: string; url?: string; bundle?: string; force?: boolean }
type Installed = { name: string; droppedSecretFields?: string[] }
type PluginConfig = { name: string; config: JsonRecord }
/** With `trust` also one whose script has changed. */
type PluginSwitch = { name: string; enabled: boolean; trust?: boolean }
type PluginName = { name: string }

export const pluginFilesApi = {
  /** The script of a kind of node. */
  node: get('/api/nodes/files', { name: text }).gives(),
  /** The script of a viewer for files. */
  viewer: get('/api/ext/read', { name: text }).gives(),
  /** A plug-in as a file that others can install. */
  download: get('/api/plugins/export', { type: text, name: text, project: text }).gives(),
}

/** Kinds of node that others wrote. */
export const nodePluginsApi = {
  list: get('/api/nodes/get').gives<Answer<NodePluginEntry[]>>(),
  install: post('/api/nodes/install').takes<NewPlugin>().gives<Answer<Installed>>(),
  saveConfig: post('/api/nodes/config').takes<PluginConfig>().gives<Answer<PluginConfig>>(),
  enable: post('/api/nodes/toggle').takes<PluginSwitch>().gives(),
  remove: post('/api/nodes/remove').takes<PluginName>().gives(),
}

/** Viewers for files that others wrote. */
export const fileViewersApi = {
  list: get('/api/ext/list').gives<Answer<FileExtensionDescriptor[]>>(),
  install: post('/api/ext/install').takes<NewPlugin>().gives<Answer<Installed>>(),
  saveConfig: post('/api/ext/save').takes<PluginConfig>().gives<Answer<PluginConfig>>(),
  enable: post('/api/ext/setEnabled').takes<PluginSwitch>().gives(),
  remove: post('/api/ext/uninstall').takes<PluginName>().gives(),
}

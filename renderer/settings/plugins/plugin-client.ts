import { addressOf } from '#contracts/api/address'
import { fileViewersApi, nodePluginsApi, pluginFilesApi } from '#contracts/api/plugins'
import { projectsApi } from '#contracts/api/projects'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { nodeNameOfFile } from '#contracts/plugins/node-plugin'
import { MAX_PLUGIN_BYTES, type PluginKind } from '#contracts/plugins/plugin-script'
import { translateUi } from '#renderer/i18n'
import { tellPage } from '#renderer/page'
import { ask } from '#renderer/requests'
import { currentScopeProject } from '#renderer/scope'
import { extRow, nodeRow, type PluginRow } from './plugin-rows.ts'

export type PluginSource = { kind: PluginKind; file?: File; url: string; force: boolean }

/** The requests of each kind, and the event by which canvases or documents hear that it has changed. */
const kinds = {
  node: {
    api: nodePluginsApi,
    changed: 'quorvex:node-config-updated',
    tooLarge: '节点脚本不能超过 20 MB',
  },
  ext: {
    api: fileViewersApi,
    changed: 'quorvex:ext-updated',
    tooLarge: '文件扩展不能超过 20 MB',
  },
}

export const listNodePlugins = async () =>
  (await ask(nodePluginsApi.list)).data.filter(entry => !entry.builtin).map(nodeRow)

export const listFileViewers = async () => (await ask(fileViewersApi.list)).data.map(extRow)

/** The project that all of this belongs to: the one that was open last, also while home is shown. */
export async function openProjectName() {
  const { projects } = await ask(projectsApi.list)
  return projects.find(({ id }) => id === currentScopeProject())?.name || translateUi('项目')
}

/** Gives the keys of the secret settings that the plug-in asked for, and didn't get. */
export async function installPlugin({ kind, file, url, force }: PluginSource, signal: AbortSignal) {
  if (file && file.size > MAX_PLUGIN_BYTES) throw failure(kinds[kind].tooLarge, 413)
  const source = file
    ? { bundle: await file.text(), name: kind === 'node' ? nodeNameOfFile(file.name) : undefined }
    : { url }
  const { data } = await ask(kinds[kind].api.install, { ...source, force }, { signal })
  tellPage('quorvex:plugin-installed', { type: kind, name: data.name })
  if (kind === 'ext') tellPage(kinds.ext.changed)
  return data.droppedSecretFields ?? []
}

export async function savePluginConfig({ kind, name }: PluginRow, config: JsonRecord) {
  const { data: saved } = await ask(kinds[kind].api.saveConfig, { name, config })
  // open viewers take new settings without being loaded anew
  tellPage(kind === 'ext' ? 'quorvex:ext-config-updated' : kinds.node.changed, saved)
}

/** With `trust` also one whose script has changed. */
export async function enablePlugin({ kind, name }: PluginRow, enabled: boolean, trust = false) {
  await ask(kinds[kind].api.enable, { name, enabled, trust })
  tellPage(kinds[kind].changed)
}

export async function removePlugin({ kind, name }: PluginRow) {
  await ask(kinds[kind].api.remove, { name })
  tellPage(kinds[kind].changed)
}

export const pluginExportUrl = ({ kind, name }: PluginRow) =>
  addressOf(pluginFilesApi.download, { type: kind, name, project: currentScopeProject() })

import { projectsApi } from '#contracts/api/projects'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { FileExtensionDescriptor } from '#contracts/plugins/file-extension'
import { nodeNameOfFile, type NodePluginEntry } from '#contracts/plugins/node-plugin'
import { MAX_PLUGIN_BYTES, type PluginKind } from '#contracts/plugins/plugin-script'
import { translateUi } from '#renderer/i18n'
import { tellPage } from '#renderer/page'
import { ask, requestJson } from '#renderer/requests'
import { currentScopeProject } from '#renderer/scope'
import { extRow, nodeRow, type PluginRow } from './plugin-rows.ts'

export type PluginSource = { kind: PluginKind; file?: File; url: string; force: boolean }

/** The routes of each kind, and the event by which canvases or documents hear that it has changed. */
const kinds = {
  node: {
    install: '/api/nodes/install',
    config: '/api/nodes/config',
    enable: '/api/nodes/toggle',
    remove: '/api/nodes/remove',
    changed: 'quorvex:node-config-updated',
    tooLarge: '节点脚本不能超过 20 MB',
  },
  ext: {
    install: '/api/ext/install',
    config: '/api/ext/save',
    enable: '/api/ext/setEnabled',
    remove: '/api/ext/uninstall',
    changed: 'quorvex:ext-updated',
    tooLarge: '文件扩展不能超过 20 MB',
  },
}

export const listNodePlugins = async () =>
  ((await requestJson('/api/nodes/get')).data as NodePluginEntry[])
    .filter(entry => !entry.builtin)
    .map(nodeRow)

export const listFileViewers = async () =>
  ((await requestJson('/api/ext/list')).data as FileExtensionDescriptor[]).map(extRow)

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
  const { name, droppedSecretFields = [] } = await post(kinds[kind].install, { ...source, force }, signal)
  tellPage('quorvex:plugin-installed', { type: kind, name })
  if (kind === 'ext') tellPage(kinds.ext.changed)
  return droppedSecretFields as string[]
}

export async function savePluginConfig({ kind, name }: PluginRow, config: JsonRecord) {
  const saved = await post(kinds[kind].config, { name, config })
  // open viewers take new settings without being loaded anew
  tellPage(kind === 'ext' ? 'quorvex:ext-config-updated' : kinds.node.changed, saved)
}

/** With `trust` also one whose script has changed. */
export async function enablePlugin({ kind, name }: PluginRow, enabled: boolean, trust = false) {
  await post(kinds[kind].enable, { name, enabled, trust })
  tellPage(kinds[kind].changed)
}

export async function removePlugin({ kind, name }: PluginRow) {
  await post(kinds[kind].remove, { name })
  tellPage(kinds[kind].changed)
}

export const pluginExportUrl = ({ kind, name }: PluginRow) =>
  `/api/plugins/export?${new URLSearchParams({ type: kind, name, project: currentScopeProject() })}`

const post = async (address: string, body: object, signal?: AbortSignal) =>
  (await requestJson(address, { method: 'POST', body: JSON.stringify(body), signal })).data as JsonRecord

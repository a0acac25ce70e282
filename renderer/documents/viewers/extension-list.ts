import { computed, shallowRef } from 'vue'
import { fileViewersApi } from '#contracts/api/plugins'
import { msg } from '#contracts/i18n/message'
import { createQueues } from '#contracts/in-turn'
import { isRecord, type JsonRecord } from '#contracts/json'
import type { FileExtensionDescriptor } from '#contracts/plugins/file-extension'
import { suffixOf, type DocumentResource } from '#renderer/documents/resources'
import { tellPage } from '#renderer/page'
import { pluginLoadSignal } from '#renderer/plugin-host'
import { ask } from '#renderer/requests'
import { onWorkspaceScopeReset, workInScope } from '#renderer/scope'

const CONFIG_EVENT = 'quorvex:ext-config-updated'

const descriptors = shallowRef<FileExtensionDescriptor[]>([])
const usable = computed(() => descriptors.value.filter(({ enabled, loadError }) => enabled && !loadError))
let listing: Promise<void> | undefined
/** Settings that were saved since the list was asked for: its answer may not know them yet. */
const newerConfigs = new Map<string, JsonRecord>()
const inTurn = createQueues()
let version = 0

/** Counts the states of what is installed. */
export const extensionsVersion = () => version

/** The viewers of the open project. They are asked for once, until one is installed or removed. */
export async function listFileExtensions(): Promise<FileExtensionDescriptor[]> {
  const { step } = workInScope()
  const asked = version
  try {
    await step((listing ??= readList()))
  } catch (error) {
    if (asked === version) listing = undefined
    if (asked === version || (isRecord(error) && error.scopeChanged)) throw error
  }
  return asked === version ? descriptors.value : listFileExtensions()
}

async function readList() {
  const asked = version
  newerConfigs.clear()
  const { data: rows } = await ask(fileViewersApi.list, {}, { signal: pluginLoadSignal(), failed })
  if (asked === version) descriptors.value = rows.map(withNewerConfig)
}

const withNewerConfig = (row: FileExtensionDescriptor) => ({
  ...row,
  config: newerConfigs.get(row.id) ?? row.config,
})

export const matchingFileExtensions = ({ kind, path }: Pick<DocumentResource, 'kind' | 'path'>) =>
  usable.value.filter(
    ({ resourceKind, extensions }) =>
      resourceKind === kind && (kind === 'canvasNode' || extensions?.includes(suffixOf(path))),
  )

export const textFileSuffixes = () =>
  new Set(usable.value.flatMap(row => (row.resourceKind === 'file' && row.text && row.extensions) || []))

export const fileExtensionConfig = (id: string) =>
  descriptors.value.find(row => row.id === id)?.config ?? newerConfigs.get(id) ?? {}

/** Saves of one viewer run in the order of their calls. */
export function saveFileExtensionConfig(name: string, config: JsonRecord) {
  const work = workInScope()
  return inTurn(name, async () => {
    const options = { work, signal: pluginLoadSignal(), failed }
    const { data: saved } = await ask(fileViewersApi.saveConfig, { name, config }, options)
    tellPage(CONFIG_EVENT, { name, config: saved.config })
  })
}

const failed = (status: number) => msg`扩展请求失败（HTTP ${status}）`

function invalidateFileExtensions() {
  listing = undefined
  version++
}

onWorkspaceScopeReset(() => {
  invalidateFileExtensions()
  descriptors.value = []
  newerConfigs.clear()
})
window.addEventListener('quorvex:ext-updated', () => {
  invalidateFileExtensions()
  listFileExtensions().catch(() => {}) // the next opening asks again, and tells
})
window.addEventListener(CONFIG_EVENT, event => {
  const { name, config } = Object((event as CustomEvent).detail)
  if (typeof name !== 'string' || !isRecord(config)) return
  newerConfigs.set(name, config)
  descriptors.value = descriptors.value.map(withNewerConfig)
})

import { ElMessage } from 'element-plus'
import { msg } from '#contracts/i18n/message'
import type { InstalledNodePlugin } from '#contracts/plugins/node-plugin'
import { nodeConfig, pluginKinds, pluginTypeOf } from '#renderer/canvas/core/kinds/plugin-kinds'
import { translateUi } from '#renderer/i18n'
import { isCancellation } from '#renderer/kit'
import { onWorkspaceScopeReset } from '#renderer/scope'
import { loadPluginKind, reloadRemoteNode } from './load-plugin-kind.ts'
import { fetchNodePluginList } from './plugin-loader.ts'

/** Plug-ins that were installed since the list was last read: their scripts have changed. */
const installed = new Set<string>()
/** Only the newest read counts. */
let version = 0
onWorkspaceScopeReset(() => {
  installed.clear()
  version++
})

/** Reads the project's plug-ins, and from now on whenever the settings tell of a change, also while no canvas is open. */
export function followPluginKinds() {
  window.addEventListener('quorvex:plugin-installed', onInstalled)
  window.addEventListener('quorvex:node-config-updated', onChanged)
  void readPluginKinds(false)
}

const onChanged = () => void readPluginKinds(true)

function onInstalled(event: Event) {
  const { type, name } = (event as CustomEvent).detail ?? {}
  if (type !== 'node') return
  installed.add(name)
  onChanged()
}

async function readPluginKinds(force: boolean) {
  const own = ++version
  pluginKinds.reading = true
  try {
    const entries = await fetchNodePluginList(force)
    if (own !== version) return
    entries.forEach(takeConfig)
    const enabled = entries.filter(({ enabled }) => enabled !== false)
    pluginKinds.listed = enabled
      .map(({ name, displayName }) => ({ type: pluginTypeOf(name), label: displayName }))
      .sort((one, other) => one.type.localeCompare(other.type))
    // one that is switched off keeps its mark, and gets its new script when it is switched on
    const taken = enabled.map(entry => {
      const replaced = installed.has(entry.name) && pluginKinds.bodies.has(pluginTypeOf(entry.name))
      const taking = takeKind(entry, installed.delete(entry.name))
      return replaced ? undefined : taking // its nodes work, and may have the user in them for long
    })
    await Promise.all(taken)
  } catch (error) {
    if (own === version) console.error('获取远端节点列表失败', error) // the kinds stay as they were
  } finally {
    if (own === version) pluginKinds.reading = false
  }
}

function takeConfig({ name, config: saved }: InstalledNodePlugin) {
  const config = nodeConfig(pluginTypeOf(name))
  for (const key of Object.keys(config)) if (!Object.hasOwn(saved, key)) delete config[key]
  Object.assign(config, saved)
}

/** A kind that fails spoils no other: its cards tell why. */
async function takeKind(entry: InstalledNodePlugin, isNew: boolean) {
  const type = pluginTypeOf(entry.name)
  try {
    await (isNew ? reloadRemoteNode(type) : loadPluginKind(type))
  } catch (error) {
    if (isCancellation(error)) return
    console.error('加载远端节点失败', entry, error)
    if (!pluginKinds.bodies.has(type) || pluginKinds.errors.has(type)) return
    const text = msg`${entry.displayName}已安装，但当前节点无法刷新。请等待任务结束后，点击节点右上角的刷新按钮。`
    ElMessage.warning({ message: translateUi(text), grouping: true, showClose: true, duration: 8000 })
  }
}

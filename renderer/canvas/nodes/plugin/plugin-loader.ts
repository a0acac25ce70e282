/*
 * Reads the list of the project's node plug-ins and turns the script of one into the body that it
 * exports. Both paths hold names to the same pattern and take their signal from
 * `pluginLoadSignal`. A script is fetched first, then the hosts it needs are put in place, and
 * only then does it run.
 */
import { nodePluginsApi } from '#contracts/api/plugins'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord } from '#contracts/json'
import { isBuiltInNode } from '#contracts/plugins/built-in-nodes'
import { nodeScriptUrl, type InstalledNodePlugin } from '#contracts/plugins/node-plugin'
import { usesCanvasHost } from '#contracts/plugins/plugin-script'
import { untilAborted } from '#contracts/until-aborted'
import type { PluginBody } from '#renderer/canvas/core/kinds/plugin-kinds'
import { translateUi } from '#renderer/i18n'
import { fetchPluginScript, loadRichTextHost, pluginLoadSignal, runPluginScript } from '#renderer/plugin-host'
import { ask, createSharedRead } from '#renderer/requests'
import { loadNodeExtraHost } from './load-node-host.ts'

/**
 * A small letter, then letters and digits: `textNode` passes, `TextNode`, `text-node` and an empty
 * string do not. So no slash, dot or query sign gets into a script's url by way of the name.
 */
export const isPluginName = (name: unknown) => typeof name === 'string' && /^[a-z][a-zA-Z\d]*$/.test(name)

const list = createSharedRead(async () => {
  const failed = (status: number) => msg`节点列表加载失败（HTTP ${status}）`
  const { data } = await ask(nodePluginsApi.list, {}, { signal: pluginLoadSignal(), failed })
  // The shape is checked first, because the second filter relies on a valid name.
  return data.filter(isOwnEntry).filter(({ name }) => !isBuiltInNode(name))
}, 30_000)

/** The project's node plug-ins; as they were up to 30 seconds ago, unless `force` says that they have changed. */
export function fetchNodePluginList(force = false) {
  if (force) list.outdate()
  return list.load()
}

function isOwnEntry(entry: unknown): entry is InstalledNodePlugin {
  // The url must be exactly the one built from the name. An entry that fails is logged and left
  // out, and the rest of the list stays.
  const valid = isRecord(entry) && isPluginName(entry.name) && entry.url === nodeScriptUrl(String(entry.name))
  if (!valid) console.error('节点地址无效', entry)
  return valid
}

/** Fetches a plug-in's script and runs it. Fails as soon as the page leaves the project. */
export async function loadNodePluginScript(name: string, force = false): Promise<PluginBody> {
  if (!isPluginName(name)) throw failure('节点脚本地址无效')
  const signal = pluginLoadSignal()
  // A random parameter makes the url new, so no cached copy of the old script answers. The leading
  // `&` relies on `nodeScriptUrl` having a query already.
  const url = nodeScriptUrl(name) + (force ? `&reload=${crypto.randomUUID()}` : '')
  const text = await fetchPluginScript(url, signal, status => msg`节点脚本加载失败（HTTP ${status}）`)
  // The rich text host loads only for scripts that use it; otherwise the entry is false, which
  // `Promise.all` accepts.
  const hosts = [loadNodeExtraHost(), usesCanvasHost(text, 'quorvexRichTextHost') && loadRichTextHost()]
  await untilAborted(Promise.all(hosts), signal)

  const failed = (thrown: string) =>
    translateUi(thrown ? msg`节点脚本加载失败：${thrown}` : '节点脚本加载失败')
  const body = await runPluginScript({ kind: 'node', name, text, signal, failed })
  // A component may be an object or a function; anything else counts as not exported.
  if (!isRecord(body) && typeof body !== 'function') throw failure(msg`节点脚本未导出 ${name} 组件`)
  return body as PluginBody
}

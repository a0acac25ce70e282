import vm from 'node:vm'
import { failure, messageOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { recordOf, trimmed, type JsonRecord } from '#contracts/json'
import {
  inspectPluginExports,
  MAX_PLUGIN_BYTES,
  pluginExportNames,
  readPluginMetadata,
  type PluginKind,
} from '#contracts/plugins/plugin-script'
import { assertPluginUrl, downloadPluginFile, type DownloadOptions } from './plugin-download.ts'
import { pluginKinds } from './plugin-kinds.ts'

/** The bytes are stored as they came; the text is for looking into them. */
export type Script = { bytes: Buffer; text: string }

/** How an install may download, and what ends it. */
export type InstallOptions = Pick<DownloadOptions, 'signal' | 'allowPrivate'>

/** The address that an install names, if any. */
export const sourceUrl = (url: unknown) => (trimmed(url) ? assertPluginUrl(trimmed(url)) : undefined)

/** The script from the address, or else the first of the texts that the request brought. */
export async function obtainScript(
  kind: PluginKind,
  url: string | undefined,
  sent: unknown[],
  options: InstallOptions,
): Promise<Script> {
  const bytes = url
    ? await downloadPluginFile(url, { ...options, label: pluginKinds[kind].script })
    : Buffer.from(sent.find(text => typeof text === 'string') ?? '')
  options.signal?.throwIfAborted()
  return { bytes, text: bytes.toString() }
}

/** Refuses what is plainly no plug-in of this kind and name. What a script does is not looked at. */
export function assertAcceptable(kind: PluginKind, name: string, { bytes, text }: Script) {
  const texts = pluginKinds[kind]
  if (!text.trim()) throw failure(texts.empty)
  if (bytes.length > MAX_PLUGIN_BYTES) throw failure(texts.tooLarge, 413)
  if (/^\s*<(?:!doctype html|html)\b/i.test(text)) throw failure(texts.webPage)
  if (!text.includes(pluginExportNames(kind)[0])) throw failure(texts.foreign)
  const names = inspectPluginExports(text, kind)
  if (names.length && !names.includes(name)) throw failure(texts.otherName(names[0]!, name))
  try {
    new vm.Script(text) // only reads it: a fault here would take the place of a version that works
  } catch (error) {
    throw failure(msg`脚本有语法错误，未安装：${messageOf(error)}`)
  }
}

/** The fields of a script's first line; none when it has no such line, or a malformed one. */
export function headerFields(kind: PluginKind, text: string): JsonRecord {
  try {
    const header = readPluginMetadata(text, kind)
    return recordOf(header)
  } catch {
    return {}
  }
}

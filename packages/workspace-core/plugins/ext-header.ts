/*
 * Turns the metadata in a viewer's script into a complete ExtMetadata, or throws at the first
 * field that does not fit. parseExt gets the raw header from readHeader, checks it field by field,
 * and leaves the settings form to formRules. The script itself is not run here.
 */
import { failure } from '#contracts/errors'
import { isRecord, trimmed } from '#contracts/json'
import { isExtIcon, isExtSuffix, validExtName, type ExtMetadata } from '#contracts/plugins/file-extension'
import { readPluginMetadata } from '#contracts/plugins/plugin-script'
import { pluginKinds } from './plugin-kinds.ts'
import { assertVersionLength } from './plugin-version.ts'

const REBUILD = '文件扩展元数据无效，请使用扩展脚手架重新构建，且文件名必须与扩展 ID 一致'

/** What the first line of a viewer's script says, or the first thing that is wrong with it. */
export function parseExt(script: string, id: string): ExtMetadata {
  if (!validExtName(id)) throw failure(pluginKinds.ext.nameRule)
  const header = readHeader(script)
  if (!isRecord(header)) throw failure('文件扩展元数据无效', 400)
  // The header must name the same viewer as the caller, so a script cannot be taken for another
  // one.
  if (header.id !== id) throw failure(REBUILD, 400)

  // Defaults stand in for undefined only: a null text or configRules goes on to the checks below
  // and is refused.
  const { resourceKind, extensions, icon = '', text = false, configRules = [] } = header
  // Cut before the test for emptiness, so a long name is shortened to 60 characters rather than
  // refused.
  const displayName = trimmed(header.displayName).slice(0, 60)
  if (!displayName) throw failure('文件扩展缺少显示名', 400)
  if (resourceKind !== 'file' && resourceKind !== 'canvasNode') throw failure('扩展资源类型无效', 400)
  if (!Array.isArray(extensions) || !extensions.every(isExtSuffix))
    throw failure('文件后缀必须是不带点的小写字母或数字', 400)
  if (new Set(extensions).size < extensions.length) throw failure('文件后缀不能重复', 400)
  // A canvasNode viewer may have no suffixes at all.
  if (resourceKind === 'file' && !extensions.length) throw failure('文件扩展至少需要一个后缀', 400)
  if (!isExtIcon(icon)) throw failure('扩展图标必须是 HTTP、HTTPS 或图片 data URL', 400)
  const version = trimmed(header.version)
  if (!version) throw failure('文件扩展元数据缺少版本号', 400)
  assertVersionLength(version)
  if (typeof text !== 'boolean') throw failure('扩展文本标记必须为布尔值', 400)

  // Built field by field, so anything else in the header is dropped; a readme that is no string
  // becomes empty instead of an error.
  return {
    id,
    displayName,
    icon,
    extensions,
    resourceKind,
    text,
    version,
    readme: typeof header.readme === 'string' ? header.readme.slice(0, 200_000) : '',
    author: trimmed(header.author).slice(0, 60),
    configRules: formRules(configRules),
  }
}

function readHeader(script: string) {
  let header: unknown
  try {
    header = readPluginMetadata(script, 'ext')
  } catch (cause) {
    throw failure(REBUILD, 400, { cause })
  }
  // No header at all gets the same advice as a malformed one.
  if (header === undefined) throw failure(REBUILD, 400)
  return header
}

function formRules(rules: unknown) {
  if (!Array.isArray(rules) || rules.length > 100 || !rules.every(isRecord))
    throw failure('扩展配置规则必须为最多 100 项的表单规则数组')
  let json: string
  try {
    json = JSON.stringify(rules)
  } catch (cause) {
    throw failure('扩展配置规则必须是可序列化的 JSON', 422, { cause }) // nested too deeply
  }
  // Counted in UTF-8 bytes, not characters: a Chinese character usually takes 3, so about 21,800
  // of them fill the 65,536.
  if (Buffer.byteLength(json) > 64 * 1024) throw failure('扩展配置规则过大')
  return rules
}

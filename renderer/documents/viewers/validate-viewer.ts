import type { Component } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import { isExtIcon, isExtSuffix, validExtName, type ExtMetadata } from '#contracts/plugins/file-extension'

/** What opens a kind of file, or the text of a node. */
export type FileViewerExtension = Pick<
  ExtMetadata,
  'id' | 'displayName' | 'resourceKind' | 'text' | 'extensions'
> & { icon?: string; load: () => Promise<{ default: Component }> | { default: Component } }

export function validateFileViewerExtension(definition: unknown) {
  const given = Object(definition) as JsonRecord
  const { id, displayName, icon, configRules = [], resourceKind, text = false, extensions, load } = given
  if (!validExtName(id)) throw failure(msg`扩展 ID 必须为 ext- 加小驼峰名称，最多 96 个字符：${String(id)}`)
  if (typeof displayName !== 'string' || !displayName.trim()) throw failure('扩展显示名不能为空')
  if (icon !== undefined && !isExtIcon(icon)) throw failure('扩展图标必须是 HTTP、HTTPS 或图片 data URL')
  if (!Array.isArray(configRules) || configRules.length > 100)
    throw failure('扩展配置规则必须为最多 100 项的表单规则数组')
  if (resourceKind !== 'file' && resourceKind !== 'canvasNode') throw failure('扩展资源类型无效')
  if (typeof text !== 'boolean') throw failure('扩展文本标记必须为布尔值')
  if (!Array.isArray(extensions) || !extensions.every(isExtSuffix))
    throw failure('文件后缀必须是不带点的小写字母或数字')
  if (resourceKind === 'file' && !extensions.length) throw failure('文件扩展至少需要一个后缀')
  if (new Set(extensions).size < extensions.length) throw failure('文件后缀不能重复')
  if (typeof load !== 'function') throw failure('扩展必须提供组件加载函数')
  return definition as FileViewerExtension
}

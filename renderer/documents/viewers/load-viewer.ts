import { pluginFilesApi } from '#contracts/api/plugins'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { isRecord } from '#contracts/json'
import type { FileExtensionDescriptor } from '#contracts/plugins/file-extension'
import type { DocumentHost } from '#renderer/documents/document-host'
import {
  fetchPluginScript,
  loadPluginLibraries,
  loadRichTextHost,
  pageGlobal,
  pluginLoadSignal,
  pluginMessages,
  runPluginScript,
} from '#renderer/plugin-host'
import { workInScope } from '#renderer/scope'
import { extensionsVersion } from './extension-list.ts'
import { validateFileViewerExtension, type FileViewerExtension } from './validate-viewer.ts'

const loadEditorView = () => import('#renderer/documents/views/markdown/editor-view.vue')

const BUILTIN_VIEWER_LOADERS: Record<string, FileViewerExtension['load']> = {
  'ext-canvasNode': loadEditorView,
  'ext-md': loadEditorView,
  'ext-image': () => import('#renderer/documents/views/image-view.vue'),
  'ext-media': () => import('#renderer/documents/views/media-view.vue'),
  'ext-txt': () => import('#renderer/documents/views/text-view.vue'),
}

/** The latest load of each installed viewer. The next waits for it: both would use one place in the registry. */
const loads = new Map<string, { key?: string; viewer: Promise<FileViewerExtension> }>()

/** The script of an installed viewer runs once, until what is installed changes. */
export async function loadFileViewerExtension(descriptor: FileExtensionDescriptor, host: DocumentHost) {
  const { id, url, version } = descriptor
  const load = BUILTIN_VIEWER_LOADERS[id]
  if (load) return validateFileViewerExtension({ ...descriptor, load })

  const installed = extensionsVersion()
  const key = JSON.stringify([url, version, installed])
  const earlier = loads.get(id)
  if (earlier?.key === key) return earlier.viewer
  const run = () => runViewerScript(descriptor, installed, host)
  const entry = { key: key as string | undefined, viewer: Promise.resolve(earlier?.viewer).then(run, run) }
  loads.set(id, entry)
  entry.viewer.catch(() => (entry.key = undefined))
  return entry.viewer
}

async function runViewerScript(descriptor: FileExtensionDescriptor, installed: number, host: DocumentHost) {
  const { id, displayName } = descriptor
  const inScope = workInScope()
  async function step<Result>(waiting: Promise<Result>) {
    const result = await inScope.step(waiting)
    if (installed !== extensionsVersion()) throw failure('文件扩展已更新，请重新打开', 409)
    return result
  }
  const url = URL.parse(descriptor.url, location.href)
  if (url?.origin !== location.origin || url.pathname !== pluginFilesApi.viewer.path)
    throw failure('扩展脚本地址无效')
  url.searchParams.set('revision', String(installed))

  const signal = pluginLoadSignal()
  const refused = (status: number) => msg`扩展加载失败：${displayName}（HTTP ${status}）`
  const text = await step(fetchPluginScript(url.href, signal, refused))
  if (text.includes('quorvexNodeHost')) await step(host.loadNodeHost())
  if (text.includes('quorvexRichTextHost')) await step(loadRichTextHost())
  Object.assign(pageGlobal('quorvexExtHost'), await step(loadPluginLibraries()), { i18n: pluginMessages })

  const failed = () => msg`扩展加载失败：${displayName}`
  const registered = await step(runPluginScript({ kind: 'ext', name: id, text, signal, failed }))
  if (!isRecord(registered) || registered.id !== id) throw failure('扩展没有导出对应组件')
  return validateFileViewerExtension({ ...registered, text: registered.text ?? descriptor.text })
}

import { computed, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { newNodeAssetPath } from '#renderer/canvas/core/node/node-asset-paths'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { translateUi, userErrorText } from '#renderer/i18n'
import { withLength } from '#renderer/media'
import { useNodeChangeGuard } from './node-change-guard.ts'
import {
  failUploadProgress,
  finishUploadProgress,
  getUploadProgress,
  isUploading,
  setUploadPercent,
  type UploadEntry,
} from './upload-entries.ts'

/**
 * In the body of a media node: stores the files that the node is given, and hands each over when it is stored. `take`
 * refuses by failing; the file is kept then, and a retry takes it without sending it again.
 */
export function useNodeUpload(node: GraphNode, take: (media: MediaValue) => void) {
  const guard = useNodeChangeGuard(node)
  const workspaceFiles = useCanvasService('workspaceFiles')
  const directory = useCanvasService('workspaceDirectory')
  const entry = computed(() => getUploadProgress(node.id))
  let running = new AbortController()

  watch(
    () => [entry.value, entry.value?.status === 'pending'] as const,
    ([upload, pending], before) => {
      if (upload !== before?.[0] || pending) running.abort()
      if (upload && pending) void run(upload, !before)
    },
    { immediate: true },
  )

  async function run(upload: UploadEntry, withNode: boolean) {
    const { signal } = (running = new AbortController())
    let work: CanvasWork | undefined
    try {
      work = guard({ strict: withNode, signal }) // a file that comes with a new node is for an empty one
      if (upload.saved) await work.step(confirmSaved(upload, work.signal))
      else await work.step(store(upload, work.signal))
      take({ url: upload.saved!.path, mimeType: upload.mimeType })
      finishUploadProgress(upload)
    } catch (error) {
      if (getUploadProgress(node.id) !== upload || running.signal !== signal) return
      failUploadProgress(upload, reasonOf(error, upload, work?.signal.aborted))
    }
  }

  /** The file is noted as soon as it is there, whatever becomes of the node meanwhile. */
  async function store(upload: UploadEntry, signal: AbortSignal) {
    // an earlier try may have arrived though its answer didn't
    const arrived =
      upload.path &&
      (await workspaceFiles()
        .stat(upload.path, signal)
        .catch(() => undefined))
    if (!arrived) upload.file = await withLength(upload.file, signal)
    const path = (upload.path ??= newNodeAssetPath(node.id, upload.name))
    const written =
      arrived ||
      (await workspaceFiles().write(path, upload.file, true, signal, percent => {
        if (!signal.aborted) setUploadPercent(upload, percent)
      }))
    upload.saved = { path, revision: written.revision, directory: directory() }
  }

  async function confirmSaved({ saved, file }: UploadEntry, signal: AbortSignal) {
    const { path, revision } = saved!
    if (saved!.directory !== directory()) throw failure('工作区已变化，请从原项目取用已保存素材', 409)
    const found = await workspaceFiles().stat(path, signal)
    if (found.revision !== revision || found.size !== file.size)
      throw failure('已保存素材发生变化，请从素材库重新选择', 409)
  }

  return {
    entry,
    uploading: computed(() => isUploading(node.id)),
  }
}

function reasonOf(error: unknown, { saved }: UploadEntry, interrupted = false) {
  const text = userErrorText(error) || translateUi('上传失败')
  if (saved) return translateUi(msg`${text}；素材已保留：${saved.path}`)
  return interrupted ? translateUi('上传已中断，请重试') : text
}

import { useObjectUrl } from '@vueuse/core'
import { ElMessage } from 'element-plus'
import { computed, nextTick, ref } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { readClipboardMediaFiles } from '#renderer/canvas/node-kit/media/clipboard-media'
import { retainNodeMedia } from '#renderer/canvas/node-kit/media/library-files'
import { classifyMediaFile } from '#renderer/canvas/node-kit/media/media-kinds'
import {
  imageFrameSize,
  knownMediaSize,
  storedMediaPixels,
  storeMediaPixels,
} from '#renderer/canvas/node-kit/media/media-size'
import { nodeChangeSignature } from '#renderer/canvas/node-kit/media/node-media'
import { pickFiles } from '#renderer/canvas/node-kit/media/pick-files'
import { beginUploadProgress } from '#renderer/canvas/node-kit/media/upload-entries'
import { useImagePixels } from '#renderer/canvas/node-kit/media/use-image-pixels'
import { useMediaUrl } from '#renderer/canvas/node-kit/media/use-media-url'
import { useNodeUpload } from '#renderer/canvas/node-kit/media/use-node-upload'
import { usePreviewReady } from '#renderer/canvas/node-kit/media/use-preview-ready'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { showErrorToast } from '#renderer/kit'
import { translateUi, userErrorText } from '#renderer/shell'
import { setImagePreviewTool, setImageTool } from '#renderer/canvas/node-kit/picture/image-tools'

/** The picture that a node holds: how it comes in, and what is shown of it. */
export function useImageNode({ node, outputs, nodeEvent, nodeTools }: NodeContext) {
  const workspaceFiles = useCanvasService('workspaceFiles')
  const beginWork = useCanvasWork()
  const image = computed(() => outputs.image?.value as MediaValue | undefined)
  const show = (media: MediaValue) => (outputs.image = { dataType: 'IMAGE', value: media })
  useImagePixels(node, () => image.value?.url)

  const { entry, uploading } = useNodeUpload(node, media => {
    const pixels = storedMediaPixels(node.data) // of the same file, which is on the screen already
    show(media)
    if (pixels) storeMediaPixels(node.data, pixels)
  })
  const setting = ref(false)
  const busy = computed(() => setting.value || uploading.value)

  const ready = usePreviewReady(node)
  const stored = useMediaUrl(image, { ready, onError: error => showErrorToast(error, '图片读取失败') })
  const incoming = useObjectUrl(() => entry.value?.file)
  const url = computed(() => {
    const arriving = uploading.value ? [incoming.value, stored.value] : [stored.value, incoming.value]
    return arriving.find(Boolean) ?? ''
  })
  const frame = computed(() => {
    const size = (image.value || entry.value) && knownMediaSize(node.data)
    return size && imageFrameSize(size)
  })

  function take(file: File) {
    if (busy.value) return
    const { kind, mimeType } = classifyMediaFile(file)
    if (kind !== 'image') throw failure('请选择图片文件')
    if (!file.size) throw failure('图片为空或超过当前工作区允许的大小')
    beginUploadProgress(node.id, file, mimeType)
  }

  async function pick() {
    const [file] = await pickFiles({ accept: 'image/*', multiple: false })
    if (file) take(file)
  }

  async function paste() {
    const files = await readClipboardMediaFiles().catch(() => [])
    const file = files.find(each => classifyMediaFile(each).kind === 'image')
    if (file) take(file)
    else ElMessage.warning(translateUi('剪贴板里没有图片'))
  }

  const telling = (fill: () => Promise<void>) => () =>
    fill().catch(error => showErrorToast(error, '上传失败'))

  const preview = ref(false)
  nodeTools.register({
    ...setImagePreviewTool,
    async execute({ open }, { signal }) {
      if (open && !url.value) throw failure('节点尚无可预览图片')
      preview.value = open
      await nextTick()
      signal.throwIfAborted()
      return { open: preview.value }
    },
  })

  nodeTools.register({
    ...setImageTool,
    async execute({ path, mimeType }, { signal }) {
      if (busy.value || !workspaceFiles) throw failure('图片处理中，请稍后重试', 409)
      setting.value = true
      try {
        const message = '节点素材或生成任务已变化，请重新操作'
        const work = beginWork({ nodes: [node], unchanged: () => nodeChangeSignature(node), message, signal })
        const media = await retainNodeMedia(
          workspaceFiles(),
          node.id,
          { path, kind: 'image', mimeType },
          work.signal,
        )
        try {
          work.check()
        } catch (error) {
          throw failure(msg`${userErrorText(error)}；素材已保留：${media.url}`, 409)
        }
        return show(media)
      } finally {
        setting.value = false
      }
    },
  })

  nodeEvent.on('save', () => {
    if (busy.value) throw failure('图片处理中，请完成后再切换或刷新节点', 409)
  })

  return {
    image,
    url,
    frame,
    busy,
    entry,
    preview,
    pick: telling(pick),
    paste: telling(paste),
  }
}

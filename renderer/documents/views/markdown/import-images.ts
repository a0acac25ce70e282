import { ElMessage } from 'element-plus'
import { nextTick, ref } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { createQueue } from '#contracts/in-turn'
import { notIdle } from '#renderer/documents/editing/open-document'
import type { ExtensionContext } from '#renderer/documents/viewers/extension-context'
import { pastedFiles } from '#renderer/files'
import { translateUi, userErrorText } from '#renderer/i18n'
import { imagesAmong, isOfDocument, storeDocumentImage } from '#renderer/markdown'

/** Shows a stored picture where it was put, and says whether the document took it. */
export type InsertImage = (reference: string) => boolean

/** Pictures that are pasted or dropped become files of the project. `placeFor` says where each is to stand. */
export function useImageImport(
  context: ExtensionContext,
  signal: AbortSignal,
  placeFor: (event: ClipboardEvent | DragEvent) => InsertImage,
) {
  const pending = ref(0)
  const inTurn = createQueue()

  async function store(image: File, insert: InsertImage) {
    const { path, reference } = await storeDocumentImage(context.files, context.sourcePath, image, signal)
    await nextTick()
    if (context.loading) throw failure(msg`文档正在加载或关闭，图片已保存至 ${path}`)
    if (!context.active) throw failure(msg`文档当前不可见，图片已保存至 ${path}`)
    if (!insert(reference)) throw failure(msg`图片已保存，无法插入当前文档：${path}`)
  }

  async function importBatch(images: File[], insert: InsertImage) {
    let done = 0
    try {
      if (context.loading) throw notIdle()
      for (; done < images.length; done++) await store(images[done]!, insert)
    } catch (error) {
      const reason = userErrorText(error) || translateUi('图片导入失败')
      if (!signal.aborted)
        ElMessage.error(translateUi(msg`已导入 ${done}/${images.length} 张图片：${reason}`))
    }
    pending.value -= images.length
  }

  function take(event: ClipboardEvent | DragEvent, images: File[]) {
    event.preventDefault()
    event.stopPropagation()
    const insert = placeFor(event)
    if (!images.length || !context.active || context.loading || context.readOnly) return
    pending.value += images.length
    void inTurn(() => importBatch(images, insert))
  }

  return {
    pending,
    onPaste(event: ClipboardEvent) {
      const images = imagesAmong(pastedFiles(event))
      if (images.length) take(event, images)
    },
    onDragover(event: DragEvent) {
      if (!event.dataTransfer?.types.includes('Files') || isOfDocument(event.dataTransfer)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = context.loading ? 'none' : 'copy'
    },
    onDrop(event: DragEvent) {
      if (!event.dataTransfer?.files.length || isOfDocument(event.dataTransfer)) return
      const images = imagesAmong(event.dataTransfer.files)
      if (!images.length) ElMessage.warning(translateUi('请拖入图片文件'))
      take(event, images)
    },
  }
}

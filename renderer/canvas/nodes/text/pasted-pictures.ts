import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { runFileWork } from '#renderer/canvas/editing/file-work'
import type { TextNodeDocument } from '#renderer/canvas/editing/texts/text-document'
import { pastedFiles, type WorkspaceFileClient } from '#renderer/files'
import { showErrorToast } from '#renderer/kit'
import { imagesAmong, storeDocumentImage, type MarkdownEditor } from '#renderer/markdown'

/** Pictures that are pasted into a text. They take their time, and come into it also when its editor has closed meanwhile. */
export function createPastedPictures(document: TextNodeDocument) {
  const storing = new Map<MarkdownEditor, Promise<unknown>>()
  const closed = new WeakSet<MarkdownEditor>()

  async function store(images: readonly File[], target: MarkdownEditor, files: WorkspaceFileClient) {
    const put = target.placeForImages()
    await runFileWork('正在导入图片…', images.length, async work => {
      for (const image of images) {
        const { path, reference } = await storeDocumentImage(files, document.path, image, work.signal)
        if (closed.has(target)) {
          await document.ordered.value?.catch(() => {}) // what a model writes takes the place of the whole text
          target.show(document.text.value)
        }
        put(reference)
        if (!document.text.value.includes(reference))
          throw failure(msg`图片已保存，无法插入当前文档：${path}`)
        work.done++
      }
    })
  }

  return {
    /** Takes a paste of pictures from the editor. */
    paste(event: ClipboardEvent, target: MarkdownEditor, files: WorkspaceFileClient) {
      const images = imagesAmong(pastedFiles(event))
      if (!images.length) return
      event.preventDefault()
      event.stopPropagation()
      const before = storing.get(target)
      const end = store(images, target, files)
        .catch(error => showErrorToast(error, '图片导入失败'))
        .then(() => before)
        .finally(() => {
          if (closed.has(target)) document.rest('user')
          if (storing.get(target) === end) storing.delete(target)
        })
      storing.set(target, end)
    },
    /** Says whether nothing is on its way into the editor any more. Otherwise it goes once all is there. */
    close(target: MarkdownEditor) {
      const end = storing.get(target)
      if (!end) return true
      closed.add(target)
      void end.then(() => target.destroy())
      return false
    },
  }
}

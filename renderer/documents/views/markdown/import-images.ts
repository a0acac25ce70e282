import { ElMessage } from 'element-plus'
import { nextTick, ref } from 'vue'
import { failure, statusOf } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import { notIdle } from '#renderer/documents/editing/open-document'
import { mediaKindOf } from '#renderer/documents/media-kind'
import { suffixOf } from '#renderer/documents/resources'
import type { ExtensionContext } from '#renderer/documents/viewers/extension-context'
import { msg, translateUi, userErrorText } from '#renderer/i18n'

const FOLDER = 'assets/documentAttachments'
const suffixes: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
  'image/avif': 'avif',
  'image/x-icon': 'ico',
  'image/vnd.microsoft.icon': 'ico',
}

const hasImageName = ({ name }: File) => mediaKindOf({ path: name }) === 'image'
const imagesAmong = (files: FileList) =>
  [...files].filter(file => (file.type ? file.type.startsWith('image/') : hasImageName(file)))

/** How a document names another file of the project. */
export function relativeReference(documentPath: string, path: string) {
  const [from, to] = [documentPath.split('/').slice(0, -1), path.split('/')]
  while (from.length && from[0] === to[0]) [from, to].forEach(segments => segments.shift())
  return '../'.repeat(from.length) + to.join('/')
}

/** Pictures that are pasted or dropped become files of the project. `insert` says whether the document took one. */
export function useImageImport(
  context: ExtensionContext,
  signal: AbortSignal,
  insert: (reference: string) => boolean,
) {
  const pending = ref(0)
  const inTurn = createQueue()

  async function store(image: File) {
    const suffix = suffixes[image.type] ?? (hasImageName(image) && suffixOf(image.name))
    if (!suffix) throw failure('只能插入 PNG、JPEG、WebP、GIF、BMP、SVG、AVIF、ICO 图片')
    const path = `${FOLDER}/${crypto.randomUUID()}.${suffix}`
    // it is served with the type that it is stored with, and an SVG without its type isn't shown
    const type = Object.keys(suffixes).find(known => suffixes[known] === suffix) ?? 'image/jpeg'
    await context.files.write(path, new File([image], image.name, { type }), true, signal)
    await nextTick()
    if (context.loading) throw failure(msg`文档正在加载或关闭，图片已保存至 ${path}`)
    if (!context.active) throw failure(msg`文档当前不可见，图片已保存至 ${path}`)
    if (!insert(relativeReference(context.sourcePath, path)))
      throw failure(msg`图片已保存，无法插入当前文档：${path}`)
  }

  async function importBatch(images: File[]) {
    let done = 0
    try {
      if (context.loading) throw notIdle()
      for (const folder of ['assets', FOLDER])
        await context.files.mkdir(folder).catch(error => statusOf(error) === 409 || Promise.reject(error))
      for (; done < images.length; done++) await store(images[done]!)
    } catch (error) {
      const reason = userErrorText(error) || translateUi('图片导入失败')
      if (!signal.aborted)
        ElMessage.error(translateUi(msg`已导入 ${done}/${images.length} 张图片：${reason}`))
    }
    pending.value -= images.length
  }

  function take(event: Event, images: File[]) {
    event.preventDefault()
    event.stopPropagation()
    if (!images.length || !context.active || context.loading || context.readOnly) return
    pending.value += images.length
    void inTurn(() => importBatch(images))
  }

  return {
    pending,
    onPaste(event: ClipboardEvent) {
      const images = imagesAmong(event.clipboardData!.files)
      if (images.length) take(event, images)
    },
    onDragover(event: DragEvent) {
      if (!event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = context.loading ? 'none' : 'copy'
    },
    onDrop(event: DragEvent) {
      if (!event.dataTransfer?.files.length) return
      const images = imagesAmong(event.dataTransfer.files)
      if (!images.length) ElMessage.warning(translateUi('请拖入图片文件'))
      take(event, images)
    },
  }
}

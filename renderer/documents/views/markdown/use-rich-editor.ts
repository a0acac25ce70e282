import { onScopeDispose, shallowRef, triggerRef, watch, type ShallowRef } from 'vue'
import type { ExtensionContext } from '#renderer/documents/viewers/extension-context'
import { translateUi } from '#renderer/i18n'
import { showErrorToast } from '#renderer/kit'
import { loadMarkdownEditor, type MarkdownEditor } from '#renderer/markdown'

export type RichEditor = MarkdownEditor['editor']

export const codec = await loadMarkdownEditor()

/** Made when it is first shown. Follows the text while it is seen; what it wrote itself leaves the caret alone. */
export function useRichEditor(
  context: ExtensionContext,
  element: Readonly<ShallowRef<HTMLElement | null>>,
  isWanted: () => boolean,
) {
  /** Changes at every transaction, so that buttons follow the caret. */
  const editor = shallowRef<RichEditor>()
  const isLive = () => isWanted() && context.active && !context.loading
  let made: { rich: MarkdownEditor; path: string } | undefined

  function make(holder: HTMLElement) {
    made?.rich.destroy()
    const rich = codec.createMarkdownEditor({
      element: holder,
      markdown: context.text,
      label: translateUi('Markdown 文档'),
      editable: false,
      files: context.files,
      resource: { path: context.sourcePath },
      onChange: (text, again) => isLive() && context.updateText(text, again),
      onBlock: () => triggerRef(editor),
    })
    editor.value = rich.editor
    made = { rich, path: context.sourcePath }
  }

  watch(
    [isLive, element, () => context.text, () => context.sourcePath, () => context.readOnly],
    ([live, holder]) => {
      if (live && holder && made?.path !== context.sourcePath) make(holder)
      if (live) made?.rich.show(context.text)
      const editable = live && !context.readOnly
      if (made?.rich.editor.isEditable !== editable) made?.rich.setEditable(editable)
    },
    { flush: 'post' },
  )
  onScopeDispose(() => made?.rich.destroy())

  /** With Ctrl or Cmd, a link to a file of the project opens it. */
  function onClick(event: MouseEvent) {
    const link = (event.target as Element).closest('a')?.getAttribute('href')
    if (!link) return
    event.preventDefault()
    if (!event.ctrlKey && !event.metaKey) return
    try {
      const path = codec.resolveMarkdownPath(link, context.sourcePath)
      if (path) context.openFile(path).catch(error => showErrorToast(error, '无法打开文档链接'))
    } catch (error) {
      showErrorToast(error, '文档链接无效')
    }
  }

  return { editor, onClick, placeForImages: (drop?: DragEvent) => made?.rich.placeForImages(drop) }
}

import { loadMarkdownEditor, type MarkdownEditor } from '#renderer/markdown'

declare global {
  interface Window {
    markdown: Awaited<ReturnType<typeof loadMarkdownEditor>>
    /** Puts a new editor on the page; `written` is what it has told last. */
    edit: (markdown: string) => MarkdownEditor
    written?: string
  }
}

let shown: MarkdownEditor | undefined
window.markdown = await loadMarkdownEditor()
window.edit = markdown => {
  shown?.destroy()
  window.written = undefined
  return (shown = window.markdown.createMarkdownEditor({
    element: document.getElementById('root')!,
    markdown,
    label: 'Text',
    editable: true,
    resource: { path: 'notes/a.md' },
    onChange: text => (window.written = text),
  }))
}

import { onScopeDispose } from 'vue'
import type { TextNodeDocument } from '#renderer/canvas/editing/texts/text-document'
import type { WorkspaceFileClient } from '#renderer/files'
import type { MarkdownEditor } from '#renderer/markdown'

/** An editor, and what it was made with. */
type FormerEditor = { editor: MarkdownEditor; replaced: readonly string[]; files?: WorkspaceFileClient }

const MOST_EDITORS = 10
const formerEditors = new Map<TextNodeDocument, FormerEditor>()

/** Keeps one that has closed, with all that can be undone in it, for as long as its node is there. */
export function keepEditor(document: TextNodeDocument, former: FormerEditor) {
  if (!document.scope.active) return former.editor.destroy()
  document.scope.run(() => onScopeDispose(() => takeEditor(document)?.destroy()))
  formerEditors.get(document)?.editor.destroy()
  formerEditors.delete(document)
  formerEditors.set(document, former)
  const [oldest] = formerEditors.keys()
  if (formerEditors.size > MOST_EDITORS) takeEditor(oldest!)?.destroy()
}

/** The editor that a text had last, unless others have changed the text since: their words aren't the user's to undo. */
export function takeEditor(document: TextNodeDocument) {
  const former = formerEditors.get(document)
  formerEditors.delete(document)
  if (!former) return
  const { editor, replaced, files } = former
  if (files && editor.shows(document.text.value) && replaced === document.replaced.value) return editor
  editor.destroy()
}

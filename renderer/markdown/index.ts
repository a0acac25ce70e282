/** Markdown as it is read and written. Parser and editor are large, so they come when they are needed. */

export type { BlockStyle, FormatCommand, MarkdownEditor } from './create-markdown-editor.ts'
export { imagesAmong, storeDocumentImage } from './document-images.ts'
export { isOfDocument, readOrigin } from './document-origin.ts'
export {
  asMarkdown,
  fieldWriters,
  pasteAhead,
  plainly,
  typeAhead,
  type TypedAhead,
  typeInto,
} from './keys-ahead.ts'
export { lastUndo } from './last-undo.ts'
export { loadMarkdownEditor, loadMarkdownView } from './load-markdown.ts'
export { fitPlainText } from './pasted-text.ts'

export { createMarkdownEditor } from './create-markdown-editor.ts'
export { serializeEditorMarkdown } from './editor-markdown.ts'
export { sourceTransfer } from './follow-origin.ts'
export * from './markdown-view.ts'

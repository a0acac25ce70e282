/** Parser and sanitiser, with the look of a document. They come with the first text that is shown. */
export const loadMarkdownView = () => import('./markdown-view.ts')

/** The same and the rich editor, which is large. It comes with the first text that is edited. */
export const loadMarkdownEditor = () => import('./markdown-editor.ts')

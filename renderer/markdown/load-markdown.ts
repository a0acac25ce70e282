let view: Promise<typeof import('./markdown-view.ts')> | undefined

/**
 * Parser and sanitiser, with the look of a document. They come with the first text that is shown. Each import looks
 * through the whole page for the files it needs, so hundreds of texts share one.
 */
export const loadMarkdownView = () =>
  (view ??= import('./markdown-view.ts').catch(error => {
    view = undefined // the next text tries again
    throw error
  }))

/** The view and the rich editor, which is large. It comes with the first text that is edited. */
export const loadMarkdownEditor = () => import('./markdown-editor.ts')

import './markdown.css'

export { markdownDom } from './markdown-dom.ts'
export { loadMarkdownImage, resolveMarkdownPath } from './markdown-links.ts'

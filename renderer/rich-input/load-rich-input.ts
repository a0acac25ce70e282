/** The editor is large, and the first page does without it. */
export const loadRichInput = () => import('./create-rich-input.ts')

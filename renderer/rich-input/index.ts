/** The prompt's editor, which comes when it is needed. */

export type { RichInput, RichInputOptions } from './create-rich-input.ts'
export { loadRichInput } from './load-rich-input.ts'

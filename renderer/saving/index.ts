/** Texts that save themselves. */

export { createSelfSaving } from './self-saving.ts'
export { LONGEST_UNSAVED_MS, RETRY_MS } from './save-step.ts'
export { createSourceWriter, type Source } from './source-writer.ts'

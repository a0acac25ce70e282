import type { CodeOptions } from 'vue-stream-markdown'

export type MarkdownProps = {
  /** All of the text as it stands now. */
  content: string
  /** It is still being written. */
  streaming?: boolean
  /** What arrives is revealed gradually. */
  smooth?: boolean
  codeOptions?: CodeOptions
  /** The project whose files relative addresses mean. Without it, nothing leads to files. */
  directory?: string
}

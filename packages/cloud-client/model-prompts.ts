// i18n-ignore-file: models read this
import { withReplyLanguage } from '#runtime-core/reply-language'

/** What a model is told when a request has no system prompt of its own. */
export const FALLBACK_INSTRUCTIONS = '你是Quorvex（Quorvex）的助手，用简体中文回答用户。'

/** A system prompt with the texts that the user's canvas references hold. */
export function promptWithReferences(prompt: string, references: string[]) {
  const quoted = references.length ? ['【引用素材】', ...references].join('\n') : ''
  return withReplyLanguage([prompt, quoted].filter(Boolean).join('\n\n'))
}

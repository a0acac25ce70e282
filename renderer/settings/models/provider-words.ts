import type { ProviderProtocol } from '#contracts/models/text-models'
import { translateFormat, translateUi } from '#renderer/i18n'

/** What a protocol is called in lists. */
export const PROTOCOL_LABELS: Record<ProviderProtocol, string> = {
  'openai-completions': 'OpenAI Chat',
  'openai-responses': 'OpenAI Responses',
  'openai-codex-responses': 'ChatGPT / Codex',
  'anthropic-messages': 'Anthropic',
  'google-generative-ai': 'Google Gemini',
}

export const modelCount = (count: number) =>
  count === 1 ? translateUi('1 个模型') : translateFormat`${count} 个模型`

export const hostOf = (address: string) => URL.parse(address)?.host || address

/** The words that say something, side by side. */
export const dotted = (...words: unknown[]) => words.filter(Boolean).join(' · ')

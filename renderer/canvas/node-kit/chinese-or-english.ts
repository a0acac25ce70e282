import { isChineseLanguage } from '#contracts/i18n/languages'
import { currentMessageLanguage, translateMessage } from '#renderer/i18n'

/** What models read is written in the two languages that they know best. */
export type ChineseAndEnglish = readonly [chinese: string, english: string]

export const forModels = (...texts: ChineseAndEnglish) => texts

/** Such a text, or a translation key, as it goes into a prompt. */
export function chineseOrEnglish(text: ChineseAndEnglish | string) {
  const chinese = isChineseLanguage(currentMessageLanguage())
  if (typeof text === 'string') return translateMessage(text, undefined, chinese ? 'zh-CN' : 'en')
  return text[chinese ? 0 : 1]
}

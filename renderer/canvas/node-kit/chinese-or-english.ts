import { currentMessageLanguage } from '#renderer/shell'

/** Built-in prompts exist in the two languages that models know best. */
export type ChineseAndEnglish = readonly [chinese: string, english: string]

export const chineseOrEnglish = ([chinese, english]: ChineseAndEnglish) =>
  currentMessageLanguage().toLowerCase().startsWith('zh') ? chinese : english

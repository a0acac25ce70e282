// i18n-ignore-file: models read this

const REPLY_LANGUAGE_RULE = '使用和用户相同的语言进行回复。'

/** A system prompt that asks the model to answer in the user's language. */
export function withReplyLanguage(prompt: string) {
  const text = prompt.trim()
  if (text.includes(REPLY_LANGUAGE_RULE)) return text
  return text ? `${text}\n\n${REPLY_LANGUAGE_RULE}` : REPLY_LANGUAGE_RULE
}

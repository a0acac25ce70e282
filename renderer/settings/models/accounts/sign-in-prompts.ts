// i18n-ignore-file: words that are looked for in a vendor's questions
import type { SignInPrompt } from '#contracts/models/model-sign-in'

const mayStayBlank = ({ type, message }: SignInPrompt) =>
  type === 'text' && /blank|optional|留空|可选/i.test(message)

/** The answer that nearly everybody gives, so that nobody needs to be asked. */
export function obviousAnswer(prompt: SignInPrompt) {
  if (mayStayBlank(prompt)) return ''
  return prompt.options?.find(({ id, label }) => id === 'browser' || /default|浏览器/i.test(label))?.id
}

export const canAnswer = (prompt: SignInPrompt | undefined, input: string) =>
  prompt !== undefined && (input.trim() !== '' || mayStayBlank(prompt))

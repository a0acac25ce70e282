import { ElMessage } from 'element-plus'
import { ZodError } from 'zod'
import { messageOf } from '#contracts/errors'
import { ownMessage } from '#contracts/i18n/own-messages'
import { currentMessageLanguage, translateUi, userErrorText } from '#renderer/i18n'
import { isCancellation } from '#renderer/kit'

/** What to show of a failure: its own words where the reader can use them, else the fallback key's. */
export function localizeDirectorError(error: unknown, fallback: string) {
  // of a rule that a record breaks, only our own are worded for people
  const text =
    error instanceof ZodError
      ? (error.issues.find(({ code }) => code === 'custom')?.message ?? '')
      : messageOf(error)
  const readable = ownMessage(text) || (currentMessageLanguage() === 'zh-CN' && /\p{Script=Han}/u.test(text))
  return readable ? userErrorText(text) : translateUi(fallback)
}

export function showDirectorError(error: unknown, fallback: string) {
  if (!isCancellation(error))
    ElMessage.error({ message: localizeDirectorError(error, fallback), grouping: true })
}

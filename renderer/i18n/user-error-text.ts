import { readErrorText } from '#contracts/error-copy/read-error-text'
import { FAILED, userFacingError, type ErrorContext } from '#contracts/error-copy/user-facing-error'
import { messageOf } from '#contracts/errors'
import type { LanguageCode } from '#contracts/i18n/languages'
import { currentMessageLanguage, messageCatalog, translateMessage } from './message-runtime.ts'
import { isShellText } from './shell-texts.ts'

/** The text to show for any error: safe, and in the reader's language. */
export function userErrorText(
  error: unknown,
  context: ErrorContext = {},
  language: LanguageCode = currentMessageLanguage(),
) {
  const safe = userFacingError(error, context)
  const text = messageOf(error).trim()
  // what the studio says itself is more telling than that something failed
  return safe === FAILED && isShellText(text) ? text : translateUserError(safe, language)
}

/** A text that is already fit for users, in the reader's language. */
export const translateUserError = (text: string, language: LanguageCode = currentMessageLanguage()) =>
  translateMessage(readErrorText(text, language, messageCatalog).message, undefined, language)

import { readErrorText } from '#contracts/error-copy/read-error-text'
import { userFacingError, type ErrorContext } from '#contracts/error-copy/user-facing-error'
import type { LanguageCode } from '#contracts/i18n/languages'
import { currentMessageLanguage, messageCatalog, translateMessage } from './message-runtime.ts'

/** The text to show for any error: safe, and in the reader's language. */
export const userErrorText = (
  error: unknown,
  context: ErrorContext = {},
  language: LanguageCode = currentMessageLanguage(),
) => translateUserError(userFacingError(error, context), language)

/** A text that is already fit for users, in the reader's language. */
export const translateUserError = (text: string, language: LanguageCode = currentMessageLanguage()) =>
  translateMessage(readErrorText(text, language, messageCatalog).message, undefined, language)

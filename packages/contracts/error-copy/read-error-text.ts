import { lookUp, type LocaleCatalog, type Message } from '#contracts/i18n/message'
import { ownMessage } from '#contracts/i18n/own-messages'
import { hasInternalErrorDetails } from './internal-details.ts'
import { normalizeUserErrorCopy } from './legacy-copy.ts'
import { FAILED } from './user-facing-error.ts'

/**
 * The message to show for an error text, to be translated for a reader of `language`. The app's own messages keep
 * every word, in whatever language they arrive; a text from outside (`foreign`) is shown only when it is harmless.
 */
export function readErrorText(
  text: string,
  language: string,
  catalogOf: (language: string) => LocaleCatalog | undefined,
): { message: Message; foreign?: true } {
  const lookUpIn = (code: string) => (key: string) => lookUp(key, code, catalogOf)
  const current = normalizeUserErrorCopy(normalizeUserErrorCopy(text, lookUpIn(language)), lookUpIn('en'))
  const own = ownMessage(current)
  if (own) return { message: own }
  if (hasInternalErrorDetails(current)) return { message: { id: FAILED, values: {} } }
  return { message: { id: current, values: {} }, foreign: true }
}

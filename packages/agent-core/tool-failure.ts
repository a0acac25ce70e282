import { messageOf } from '#contracts/errors'
import { ownMessage } from '#contracts/i18n/own-messages'
import { translate } from '#runtime-core/translation'

/**
 * A tool's failure, in the reader's language where the words are ours. All others stay as they are, to the letter: a
 * model acts on the names and paths in them.
 */
export function toolFailureText(error: unknown) {
  const text = messageOf(error)
  const own = text ? ownMessage(text) : '工具执行失败'
  return own ? translate(own) : text
}

import { messageOf } from '#contracts/errors'
import { ownMessage } from '#contracts/i18n/own-messages'
import { translate } from '#runtime-core/translation'

/** A tool's failure, in the reader's language where the words are ours. All others are kept: a model can use them. */
export function toolFailureText(error: unknown) {
  const text = messageOf(error) || '工具执行失败'
  return translate(ownMessage(text) ?? text)
}

import { msg } from '#contracts/i18n/message'
import { translateUi } from './message-runtime.ts'

/** Words one after the other, parted as the reader's language does it. */
export const listText = (words: readonly string[]) =>
  words.reduce((list, word) => (list ? translateUi(msg`${list}、${word}`) : word), '')

const EAST_ASIAN =
  /[\p{Script=Han}\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}\u3001-\u303f\uff01-\uffef]/u

/**
 * By markdown's own rule no bold ends between a sign and a letter, as in `**场景：**雪夜`. Where no blanks stand between
 * words, that would be each second one: beside such a letter or sign, marks may begin and end whatever stands there, as
 * they do in the chat.
 */
export const isEastAsian = (text: string) => EAST_ASIAN.test(text)

/** With which a sentence goes on right behind an address. */
export const SENTENCE_SIGN = /[\u3001-\u303f\uff01-\uff20\uff3b-\uff40\uff5b-\uff65“”‘’…]/

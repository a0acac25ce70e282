const LETTERS = '\\p{Script=Han}\\p{Script=Hangul}\\p{Script=Hiragana}\\p{Script=Katakana}'
const EAST_ASIAN = `[${LETTERS}\\u3001-\\u303f\\uff01-\\uffef]`
/** A sign that stands beside marks, and is such a sign itself or has such a letter on their other side. */
const BESIDE_MARKS = new RegExp(
  `(?![*~])[\\p{P}\\p{S}](?:(?=[*~]+${EAST_ASIAN})|(?<=${EAST_ASIAN}[*~]+.)|(?<=${EAST_ASIAN})(?=[*~])|(?<=[*~]${EAST_ASIAN}))`,
  'gu',
)
const BEGINS = new RegExp(`^[*~]+${EAST_ASIAN}`, 'u')
const ENDS = new RegExp(`${EAST_ASIAN}$`, 'u')

/**
 * By markdown's own rule no bold ends between a sign and a letter, as in `**场景：**雪夜`. Where no blanks stand between
 * words, that would be each second one: there, a sign counts as a letter, as it does in the chat.
 */
export const signsAsLetters = (text: string) => text.replace(BESIDE_MARKS, sign => 'a'.repeat(sign.length))

/** Whether marks may begin there, whatever the sign behind them. */
export const beginsMarks = (source: string, before: string) =>
  BEGINS.test(source) || (/^[*~]/.test(source) && ENDS.test(before))

/** With which a sentence goes on right behind an address. */
export const SENTENCE_SIGN = /[\u3001-\u303f\uff01-\uff20\uff3b-\uff40\uff5b-\uff65“”‘’…]/

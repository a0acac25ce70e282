import { halfWidth } from './half-width.ts'

/** Before three digits, and before the other sign: 1,234.5 and 1.234,5 are the same. */
const GROUPING = /([.,])(?=(?:\d{3}\1)*\d{3}(?!\1)[.,])/g

/**
 * The number that somebody has typed; nothing where it is none. Many write "2,5" for 2.5. Where only `whole` ones fit, a
 * comma or a point before three digits groups them.
 */
export function typedNumber(text: string, { whole = false } = {}) {
  const plain = halfWidth(text).trim().replace(GROUPING, '')
  const digits = whole ? plain.replace(/[.,](?=\d{3}(?!\d))/g, '') : plain
  const number = digits ? Number(digits.replace(',', '.')) : NaN
  return Number.isFinite(number) ? number : undefined
}

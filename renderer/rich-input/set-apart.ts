/** A space, or what stands in Chinese and Japanese without one. */
const NEEDS_NO_SPACE = /[\s\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\u3000-\u303f\uff00-\uffef]/u

/** A sentence as it goes between others: none sticks to its neighbour. */
export function setApart(sentence: string, before: string, after: string) {
  const space = (neighbour = '') => (neighbour && !NEEDS_NO_SPACE.test(neighbour) ? ' ' : '')
  return space([...before].at(-1)) + sentence + space([...after][0])
}

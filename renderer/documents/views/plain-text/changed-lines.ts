/** The stretch of whole lines outside which both texts are the same, and what stands there afterwards. */
export function changedLines(before: string, after: string) {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  start = before.slice(0, start).lastIndexOf('\n') + 1
  let rest = 0
  while (rest < shorter - start && before.at(-1 - rest) === after.at(-1 - rest)) rest++
  const lineEnd = before.slice(before.length - rest).indexOf('\n')
  rest = lineEnd < 0 ? 0 : rest - lineEnd
  return { start, end: before.length - rest, entered: after.slice(start, after.length - rest) }
}

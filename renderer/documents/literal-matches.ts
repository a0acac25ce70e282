export type Span = { start: number; end: number }

export type SearchMatch = Span & {
  /** Both count from 1. */
  line: number
  column: number
  /** In the text's own letter case. */
  text: string
  /** What stands around it in its line. */
  before: string
  after: string
}

const AROUND = { before: 60, after: 100 }

/** Where a text holds the query, taken literally. */
export function* literalSpans(text: string, query: string, caseSensitive: boolean): Generator<Span> {
  const pattern = new RegExp(query.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'), caseSensitive ? 'gu' : 'giu')
  for (const { index, 0: found } of text.matchAll(pattern)) yield { start: index, end: index + found.length }
}

/** Which of them comes next from the selection, all around: one that is selected itself is left behind. */
export function spanBeside(spans: readonly Span[], { start, end }: Span, by: 1 | -1 = 1) {
  if (by < 0) return (spans.findLastIndex(span => span.end <= start) + spans.length) % spans.length
  const from = spanAt(spans, { start, end }) < 0 ? start : end
  return Math.max(
    0,
    spans.findIndex(span => span.start >= from),
  )
}

/** Which of them is selected, or -1. */
export const spanAt = (spans: readonly Span[], { start, end }: Span) =>
  spans.findIndex(span => span.start === start && span.end === end)

/** Those that touch nothing `fixed`. Both are in the order of the text. */
export function* spansBeside<Found extends Span>(spans: Iterable<Found>, fixed: readonly Span[]) {
  let next = 0
  for (const span of spans) {
    while (next < fixed.length && fixed[next]!.end <= span.start) next++
    if (next === fixed.length || fixed[next]!.start >= span.end) yield span
  }
}

/** `count` says how many there are in all; no more than `most` are told in full. */
export function findLiteralMatches(text: string, query: string, caseSensitive: boolean, most: number) {
  const matches: SearchMatch[] = []
  let count = 0
  const endOfLine = (from: number) => (text.indexOf('\n', from) + 1 || text.length + 1) - 1
  let [line, lineStart, lineEnd] = [1, 0, endOfLine(0)]
  for (const { start, end } of literalSpans(text, query, caseSensitive)) {
    if (++count > most) continue
    for (; lineEnd < start; line++) lineEnd = endOfLine((lineStart = lineEnd + 1))
    const [from, to] = [Math.max(lineStart, start - AROUND.before), Math.min(lineEnd, end + AROUND.after)]
    matches.push({
      ...{ start, end, line, column: start - lineStart + 1, text: text.slice(start, end) },
      before: (from > lineStart ? '…' : '') + text.slice(from, start),
      after: text.slice(end, to).replace(/\r$/, '') + (to < lineEnd ? '…' : ''),
    })
  }
  return { matches, count }
}

export function replaceMatches(
  { text, matches }: { text: string; matches: readonly Span[] },
  replacement: string,
) {
  const kept = matches.map(({ start }, index) => text.slice(matches[index - 1]?.end ?? 0, start))
  return [...kept, text.slice(matches.at(-1)?.end ?? 0)].join(replacement)
}

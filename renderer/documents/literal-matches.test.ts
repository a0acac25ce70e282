/*
 * Checks literal search, replacement and stepping through matches on short strings whose positions
 * can be counted by hand.
 */
import { expect, test } from 'vitest'
import {
  findLiteralMatches,
  literalSpans,
  replaceMatches,
  spanBeside,
  spansBeside,
} from './literal-matches.ts'

/**
 * Longer than the 60 characters shown before a match, so the match at column 71 gets an ellipsis
 * in front.
 */
const far = 'x'.repeat(70)

test.each([
  ['a.b', 'axb a.b', ['1:5 axb |a.b|']],
  ['alpha', 'one\r\n\r\nAlpha ALPHA\r\n', ['3:1 |Alpha| ALPHA', '3:7 Alpha |ALPHA|']],
  ['[-\\', `${far}[-\\${far}${far}`, [`1:71 …${'x'.repeat(60)}|[-\\|${'x'.repeat(100)}…`]],
])('%s is found as it is written', (query, text, expected) => {
  const { matches } = findLiteralMatches(text, query, false, 500)
  expect(matches.map(m => `${m.line}:${m.column} ${m.before}|${m.text}|${m.after}`)).toEqual(expected)
})

test('what is not shown is counted, and a replacement is taken literally', () => {
  const { matches, count } = findLiteralMatches('aAa', 'a', false, 2)
  expect([matches.length, count]).toEqual([2, 3])
  // With case respected, only the outer two letters match. "$&" would insert the match itself if
  // it were read as a pattern.
  const found = findLiteralMatches('aAa', 'a', true, 2)
  expect(replaceMatches({ text: 'aAa', ...found }, '$&')).toBe('$&A$&')
})

test('what touches something fixed is left out', () => {
  const text = 'aa aa aa aa'
  const fixed = [
    { start: 1, end: 2 },
    { start: 5, end: 7 },
    { start: 8, end: 8 },
  ]
  // The spans start at 0, 3, 6 and 9. Those at 0 and 6 overlap something fixed; 3 to 5 merely
  // adjoins 5 to 7 and stays.
  const spans = [...spansBeside(literalSpans(text, 'aa', true), fixed)]
  expect(spans.map(({ start }) => start)).toEqual([3, 9])
})

test.each([
  ['‸fox, fox and fox', 0, 2],
  ['fo‸x, fox and fox', 1, 2],
  ['fox, «fox» and fox', 2, 0],
  ['fox, «fox and» fox', 1, 0],
  ['fox, fox and fox‸', 0, 2],
])('from %s, the next one is %i and the previous one %i', (marked, next, previous) => {
  const text = marked.replace(/[‸«»]/g, '')
  const start = marked.search(/[‸«]/)
  // The closing mark's index is one too high once the opening mark has been removed.
  const selected = { start, end: marked.includes('»') ? marked.indexOf('»') - 1 : start }
  const spans = [...literalSpans(text, 'fox', true)]
  expect([spanBeside(spans, selected), spanBeside(spans, selected, -1)]).toEqual([next, previous])
})

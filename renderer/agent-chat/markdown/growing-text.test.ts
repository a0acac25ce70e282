/*
 * Checks how a growing message is cut into chunks and how much of it is revealed at a time, mostly
 * at the edges: cuts, nesting limits and surrogate pairs.
 */
import { expect, test } from 'vitest'
import { createChunker } from './markdown-chunks.ts'
import { revealedLength } from './use-smooth-text.ts'

test('a text that grows is cut as if it had come whole, and never inside a list or a code block', () => {
  // One section has 1543 characters, so 13 make 20059: three chunks of at most 8192.
  const section = `${'word '.repeat(300)}\n\n- a\n\n- b\n\n\`\`\`js\none\n\n\n\ntwo\n\n\n\nthree\n\`\`\`\n\n`
  const text = section.repeat(13)
  const growing = createChunker()
  for (let length = 0; length < text.length; length += 11) growing(text.slice(0, length))
  const { chunks } = growing(text)
  expect(chunks).toEqual(createChunker()(text).chunks)
  expect([chunks.length, chunks.join('')]).toEqual([3, text])
})

test('the definition of a link at the end is known to every chunk', () => {
  // Two paragraphs of 6000 characters don't fit into one chunk.
  const { chunks } = createChunker()(`${`${'[a] '.repeat(1500)}\n\n`.repeat(2)}[a]: https://a.test`)
  expect(chunks.map(chunk => chunk.startsWith('[a]: https://a.test\n\n[a] [a]'))).toEqual([true, true])
})

test('what no parser can take is text: at once where it can be told apart, else the whole message', () => {
  expect(createChunker()('>'.repeat(30)).chunks).toEqual([`${'>'.repeat(10)}\u2060${'>'.repeat(20)}`])
  // A line of nothing but dashes and spaces is exempt from the nesting limit, so no word joiner is
  // put in.
  expect(createChunker()('- '.repeat(30)).chunks).toEqual(['- '.repeat(30)])
  expect(() => createChunker()('![a '.repeat(100) + '](b)'.repeat(100))).toThrow()
})

test('a reveal catches up with what lags far behind, and never shows half a character', () => {
  expect(revealedLength('a'.repeat(1000), 0, 50)).toBe(300)
  // Three code units are the letter and one whole emoji; two or four would split a pair.
  expect(revealedLength('a😀😀', 0, 32)).toBe(3)
})

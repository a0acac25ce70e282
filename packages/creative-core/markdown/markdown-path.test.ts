/*
 * Ties addresses in a document to project paths in three tables: addresses that resolve or are
 * left as not ours, addresses that must throw, and paths written as an address and resolved back.
 * The documents' own folders decide each result, so the last table varies them.
 */
import { expect, test } from 'vitest'
import { relativeMarkdownPath, resolveMarkdownPath } from './markdown-path.ts'

test.each([
  ['../img/x.png', 'img/x.png'],
  ['img%20one.png', 'notes/img one.png'],
  ['./a//b/.\\c.png?v=1#top', 'notes/a/b/c.png'],
  ['HTTPS://example.com/a.png', undefined],
  ['mailto:a@example.com', undefined],
  ['#part', undefined],
])('%s in notes/a.md means %s', (address, path) => {
  expect(resolveMarkdownPath(address, 'notes/a.md')).toBe(path)
})

// The check for absolute addresses runs before and after decoding, with different messages:
// "/etc/passwd" fails the first, "%2Fetc/passwd" only the second.
test.each([
  ['../../x.png', '超出工作区'],
  ['%2e%2e/..\\x.png', '超出工作区'],
  ['/etc/passwd', '必须位于工作区内'],
  ['\\\\host\\x', '必须位于工作区内'],
  ['file:///etc/passwd', '必须位于工作区内'],
  ['%2Fetc/passwd', '无效'],
  ['javascript%3Aalert(1)', '无效'],
  ['a%00.png', '无效'],
  ['', '无效'],
  ['?v=1', '无效'],
  ['100%.png', 'malformed'],
])('%j leads nowhere: %s', (address, message) => {
  expect(() => resolveMarkdownPath(address, 'notes/a.md')).toThrow(message)
})

test.each([
  ['a/b.md', 'a/c.md', 'b.md'],
  ['a/图 (1).md', 'b/c/d.md', '../../a/%E5%9B%BE%20%281%29.md'],
  ['a:b.md', 'd.md', './a%3Ab.md'],
  ['a', 'a/b/c.md', '../../a'],
])('%s is named in %s as %s, and found again', (path, documentPath, address) => {
  expect(relativeMarkdownPath(path, documentPath)).toBe(address)
  expect(resolveMarkdownPath(address, documentPath)).toBe(path)
})

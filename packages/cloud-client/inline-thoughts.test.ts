/*
 * Feeds each sample to the thought reader cut into pieces of every length, from single letters to
 * the whole text, and expects the same thought and answer each time. A tag or code fence split
 * between two pieces must therefore not change the result.
 */
import { expect, test } from 'vitest'
import { createThoughtReader } from './inline-thoughts.ts'

/** What is read when the text comes in pieces of this many letters. */
function readPieces(text: string, length: number) {
  const read = createThoughtReader()
  const said = text.match(new RegExp(`[^]{1,${length}}`, 'g'))!.map(piece => read(piece))
  // The closing empty piece releases what the reader still holds back, such as `</th`.
  const all = [...said, read('', true)]
  return [all.map(({ thought }) => thought).join(''), all.map(({ text }) => text).join('')]
}

test.each([
  ['<think>\nhm, 3 < 4\n</think>\n\nHello', 'hm, 3 < 4\n', 'Hello'],
  ['\n <think></think>Hello', '', '\nHello'],
  ['Wait.\n<think>a</think>\n<think>b</think>So', 'ab', 'Wait.\nSo'],
  ['<think>cut off </th', 'cut off </th', ''],
  [
    'Write `<think>` or\n```xml\n<think>no</think>\n```\n<think>yes</think>',
    'yes',
    'Write `<think>` or\n```xml\n<think>no</think>\n```\n',
  ],
  ['The <think> tag\n  <thinker>\n~~', '', 'The <think> tag\n  <thinker>\n~~'],
])('%j holds the thought %j', (text, thought, answer) => {
  // The length stands on both sides so that a failed comparison shows which cut broke.
  for (let length = 1; length <= text.length; length++)
    expect([length, ...readPieces(text, length)]).toEqual([length, thought, answer])
})

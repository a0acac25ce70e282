/*
 * Checks the blocks that `readDocument` makes of a text, field by field, and the bare words that
 * `documentWords` draws from them.
 */
import { expect, test } from 'vitest'
import { documentWords, readDocument } from './document-blocks.ts'

/**
 * Spread beneath each expected block, so a case names only what differs while `toEqual` still
 * checks the other fields.
 */
const usual = { type: 'text', text: '', language: '', rows: [], hasHeading: false, sign: '', depth: 0 }

// A sign belongs to the first block of its item alone, so `b` has none but keeps depth 1. Numbers
// stay as written, 12 and then 14, and a row may have more cells than the heading.
test.each<[string, object[]]>([
  ['## **Scene** 4 &amp; 5', [{ type: 'heading', text: 'Scene 4 & 5' }]],
  [
    '**场景：**雪夜，2~3 s\n*b* <u>c</u> <beat>\n---\n~~d~~ `e\\_f`',
    [{ text: '场景：雪夜，2~3 s\nb c <beat>' }, { type: 'rule' }, { text: 'd e\\_f' }],
  ],
  [
    '12. a\n\n    b\n    - [c](d.md)\n14. <https://e.f> <lora:a_b*c*:0.8>',
    [
      { text: 'a', sign: '12.', depth: 1 },
      { text: 'b', depth: 1 },
      { text: 'c (d.md)', sign: '-', depth: 2 },
      { text: 'https://e.f <lora:a_b*c*:0.8>', sign: '14.', depth: 1 },
    ],
  ],
  [
    '| a | **b** |\n|--|:-:|\n| 1 \\| 2 | <beat><br>x | more |\n\n<table><tr><td>c</td></tr></table>',
    [
      {
        type: 'table',
        hasHeading: true,
        rows: [
          ['a', 'b'],
          ['1 | 2', '<beat>\nx', 'more'],
        ],
      },
      { type: 'table', rows: [['c']] },
    ],
  ],
])('reads %j', (markdown, blocks) => {
  expect(readDocument(markdown)).toEqual(blocks.map(block => ({ ...usual, ...block })))
})

test('a small preview has the words alone', () => {
  const text = '## The Nest\n\n- **Bolt**: a robot\n\n| # | Shot |\n|---|---|\n| 1 | Dawn |\n\n---\n\nEnd'
  // The rule has neither text nor rows and so leaves no empty line.
  expect(documentWords(text)).toBe('The Nest\nBolt: a robot\n# Shot\n1 Dawn\nEnd')
})

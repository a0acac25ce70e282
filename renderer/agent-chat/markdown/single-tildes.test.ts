/*
 * Runs Markdown through the real parser, postNormalize and keepSingleTildes, in the order that the
 * settings use, and compares what would be read.
 */
import { expect, test } from 'vitest'
// @ts-expect-error The package exports the parser's class, and its declarations only the type.
import { MarkdownAstParser, postNormalize } from 'vue-stream-markdown'
import { keepSingleTildes } from './single-tildes.ts'

type Node = { type: string; value?: string; children?: Node[] }

/**
 * Flattens a tree into its words and puts angle brackets around what is struck out, so that a
 * wrongly struck range shows up as "<...>".
 */
const spelled = ({ type, value = '', children = [] }: Node): string =>
  type === 'delete' ? `<${children.map(spelled).join('')}>` : value + children.map(spelled).join('')

test.each([
  ['0~3秒 **狐** 跑，3~8秒', '0~3秒 狐 跑，3~8秒'],
  ['- ~~gone ~for~ good~~', '<gone ~for~ good>'],
])('two tildes strike words out, and one is a sign: %s', (text, shown) => {
  // @ts-expect-error As above.
  const parser: MarkdownAstParser = new MarkdownAstParser({ mode: 'static' })
  expect(spelled(keepSingleTildes(postNormalize(parser.markdownToAst(text))) as Node)).toBe(shown)
})

import type { JSONContent } from '@tiptap/core'
import { spelledMarks } from './block-meaning.ts'

/** The editor's own export of one block. */
export type ExportBlock = (block: JSONContent) => string

/** What the export escapes wherever it stands, and what takes its place on the way past that. */
const ESCAPED = '&<>\\`*_[]~'
const STAND_INS = '\ufdd0\ufdd1\ufdd2\ufdd3\ufdd4\ufdd5\ufdd6\ufdd7\ufdd8\ufdd9'
/** Before a bar in a table's cell, which would end it. */
const BEFORE_BAR = '\ufdda'
/** Before a sign that would make a list or a heading of its line. */
const BEFORE_SIGN = '\ufddb'
const LINE_SIGN = /^\s*(?:\d+(?=[.)])|(?=[-+#>=|]))/
/** The export writes pictures and kept sources badly among marks: there they are words, as long as their source. */
const WORD = '\ufddc'
const WORDS = /\ufddc\ufddd*/g

/** Ways to write a block as markdown. The text goes to models as a prompt, so those without escapes come first. */
export function* spellings(block: JSONContent, exportBlock: ExportBlock) {
  const [safe, sources] = withStandIns(block, exportBlock)
  for (const [node, escape] of [
    [unescaped(safe), ''],
    [unescaped(safe), '\\'],
    [safe, '\\'],
  ] as const) {
    const text = swap(putSources(exportBlock(node), sources), STAND_INS, ESCAPED)
    yield text
      .replaceAll(BEFORE_BAR, '\\')
      .replaceAll(BEFORE_SIGN, escape)
      .replace(/^\n+|[ \n]+$/g, '')
  }
}

export const asWord = (source: string) => WORD.padEnd(source.length, '\ufddd')

export function putSources(text: string, sources: readonly string[]) {
  let word = 0
  return text.replace(WORDS, () => sources[word++]!)
}

function withStandIns(block: JSONContent, exportBlock: ExportBlock) {
  const sources: string[] = []
  const inCell = (text: string) => (block.type === 'table' ? text.replaceAll('|', `${BEFORE_BAR}|`) : text)

  function sourceOf({ type, attrs }: JSONContent, parent: JSONContent) {
    if (type === 'sourceInline') return String(attrs!.source)
    if (type === 'image') return exportBlock({ type: 'paragraph', content: [{ type, attrs }] })
    return type === 'hardBreak' && parent.type === 'heading' ? '<br>' : undefined
  }
  function visit(node: JSONContent, parent: JSONContent, index: number): JSONContent {
    const { type, text, marks, content } = node
    const source = sourceOf(node, parent)
    if (source !== undefined)
      return { type: 'text', text: asWord(sources[sources.push(inCell(source)) - 1]!), marks }
    if (type === 'codeBlock') return node
    if (text === undefined)
      return content ? { ...node, content: content.map((child, at) => visit(child, node, at)) } : node
    const beginsLine = !index || parent.content![index - 1]!.type === 'hardBreak'
    return { ...node, text: inCell(beginsLine ? text.replace(LINE_SIGN, `$&${BEFORE_SIGN}`) : text) }
  }
  return [visit(block, {}, 0), sources] as const
}

function unescaped(node: JSONContent): JSONContent {
  if (node.type === 'codeBlock' || node.marks?.some(({ type }) => type === 'code')) return node
  if (node.text) return { ...node, text: swap(node.text, ESCAPED, STAND_INS), marks: spelledMarks(node) }
  return node.content ? { ...node, content: node.content.map(unescaped) } : node
}

const swap = (text: string, from: string, to: string) =>
  text.replace(/[&<>\\`*_[\]~\ufdd0-\ufdd9]/g, sign => to[from.indexOf(sign)] ?? sign)

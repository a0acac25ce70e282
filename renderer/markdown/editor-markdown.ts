import type { Editor, JSONContent } from '@tiptap/core'
import { DOMParser, DOMSerializer, type Fragment, type Node as EditorNode } from '@tiptap/pm/model'
import { documentText } from '#creative-core/document-text'
import { meaningOf, needsHtmlBlock, spelledMarks } from './block-meaning.ts'
import { editorDom } from './editor-html.ts'

/** What the editor's own export escapes wherever it stands, and what takes its place on the way past that. */
const ESCAPED = '&<>\\`*_[]~'
const STAND_INS = '\ufdd0\ufdd1\ufdd2\ufdd3\ufdd4\ufdd5\ufdd6\ufdd7\ufdd8\ufdd9'
/** For a bar in a table's cell, which would end it. */
const CELL_BAR = '\ufdda|'
/** Begins with a letter, and has no sign that means anything in markdown. */
const PLAIN_PROSE = /^\p{L}[^&<\\`*_[~|\n]*$/u

/** An edit makes new nodes only of the blocks that it touches. */
const written = new WeakMap<EditorNode, string>()

/** The editor's document as markdown. A block that wouldn't read back the same is one line of HTML. */
export function serializeEditorMarkdown(editor: Editor) {
  const blocks = editor.state.doc.children.map(block => {
    if (!written.has(block)) written.set(block, writeBlock(editor, block))
    return written.get(block)!
  })
  return blocks.filter(Boolean).join('\n\n')
}

/** What other programs get of a selection: its markdown, or just the words of a single line. */
export function copiedText(editor: Editor, content: Fragment) {
  const { firstChild: first, childCount } = content
  if (!first) return ''
  if (childCount === 1 && first.isTextblock) return first.textBetween(0, first.content.size, '\n', '\n')
  // some cells of a table come without it
  const blocks =
    first.type.name === 'tableRow' ? [first.type.schema.nodes.table!.create(null, content)] : content.content
  return documentText(
    blocks
      .map(block => writeBlock(editor, block))
      .filter(Boolean)
      .join('\n\n'),
  )
}

function writeBlock(editor: Editor, block: EditorNode) {
  if (block.type.name === 'sourceBlock') return String(block.attrs.source)
  const json = block.toJSON() as JSONContent
  if (needsHtmlBlock(json)) return asHtmlLine(block)
  const only = json.type === 'paragraph' && json.content?.length === 1 ? json.content[0]! : {}
  if (!only.marks && PLAIN_PROSE.test(only.text ?? '')) return only.text!.trimEnd()
  const meaning = meaningOf(json)
  if (!meaning) return ''

  const safe = json.type === 'table' ? withCellBars(json) : json
  const write = (node: JSONContent) =>
    editor.markdown!.serialize({ type: 'doc', content: [node] }).replaceAll(CELL_BAR, '\\|')
  const parser = DOMParser.fromSchema(editor.schema)
  // the text goes to models as a prompt, so escapes are left out where they aren't needed
  for (const spell of [() => swap(write(unescaped(safe)), STAND_INS, ESCAPED), () => write(safe)]) {
    const text = spell().replace(/^\n+|[ \n]+$/g, '')
    const read = parser.parse(editorDom(text)).children.map(node => meaningOf(node.toJSON()))
    if (read.join('') === meaning) return text
  }
  return asHtmlLine(block)
}

function withCellBars(node: JSONContent): JSONContent {
  if (node.text) return { ...node, text: node.text.replaceAll('|', CELL_BAR) }
  return node.content ? { ...node, content: node.content.map(withCellBars) } : node
}

function unescaped(node: JSONContent): JSONContent {
  if (node.type === 'codeBlock' || node.marks?.some(({ type }) => type === 'code')) return node
  if (node.text) return { ...node, text: swap(node.text, ESCAPED, STAND_INS), marks: spelledMarks(node) }
  return node.content ? { ...node, content: node.content.map(unescaped) } : node
}

const swap = (text: string, from: string, to: string) =>
  text.replace(/[&<>\\`*_[\]~\ufdd0-\ufdd9]/g, sign => to[from.indexOf(sign)] ?? sign)

function asHtmlLine(block: EditorNode) {
  const inert = document.implementation.createHTMLDocument() // its pictures don't load
  inert.body.append(DOMSerializer.fromSchema(block.type.schema).serializeNode(block, { document: inert }))
  return inert.body.innerHTML.replaceAll('\n', '&#10;')
}

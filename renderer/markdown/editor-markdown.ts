import type { Editor } from '@tiptap/core'
import type { Fragment, Node as EditorNode } from '@tiptap/pm/model'
import { documentText } from '#creative-core/document-text'
import { asHtmlLine } from './block-html.ts'
import { meaningOf, meansTheSame, needsHtmlBlock } from './block-meaning.ts'
import { spellings } from './block-spelling.ts'
import { readEditorBlocks, writeEditorDocument } from './editor-document.ts'

/** Begins with a letter, and has no sign that means anything in markdown. */
const PLAIN_PROSE = /^\p{L}[^&<\\`*_[~|\n]*$/u

const written = new WeakMap<EditorNode, string>()

/** The editor's document as markdown. What nobody has edited stays as it was written. */
export const serializeEditorMarkdown = ({ state }: Editor) =>
  writeEditorDocument(state.doc, block => {
    const text = written.get(block) ?? writeBlock(block)
    written.set(block, text)
    return text
  })

/** For when that fails: what was edited since it last worked gives only its words. */
export const wordsOfEditor = ({ state }: Editor) =>
  writeEditorDocument(
    state.doc,
    block => written.get(block) ?? block.textBetween(0, block.content.size, '\n\n', '\n'),
  )

/** What other programs get of a selection: its markdown, or just the words of a single line. */
export function copiedText(_editor: Editor, content: Fragment) {
  const { firstChild: first, childCount } = content
  if (!first) return ''
  if (childCount === 1 && first.isTextblock) return first.textBetween(0, first.content.size, '\n', '\n')
  // some cells of a table come without it
  const blocks =
    first.type.name === 'tableRow' ? [first.type.schema.nodes.table!.create(null, content)] : content.content
  return documentText(
    blocks
      .map(block => writeBlock(block))
      .filter(Boolean)
      .join('\n\n'),
  )
}

/** A block that wouldn't read back the same is one line of HTML. */
function writeBlock(block: EditorNode) {
  const only = block.type.name === 'paragraph' && block.childCount === 1 ? block.firstChild! : undefined
  if (only && !only.marks.length && PLAIN_PROSE.test(only.text ?? '') && !needsHtmlBlock(block))
    return only.text!.trimEnd()
  if (!meaningOf(block)) return ''
  try {
    for (const text of spellings(block))
      if (meansTheSame(block, readEditorBlocks(block.type.schema, text))) return text
  } catch (error) {
    console.error('A block that markdown fails on', error) // its words are written all the same
  }
  return asHtmlLine(block)
}

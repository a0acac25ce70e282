import type { Editor, JSONContent } from '@tiptap/core'
import { DOMSerializer, type Fragment, type Node as EditorNode } from '@tiptap/pm/model'
import { documentText } from '#creative-core/document-text'
import { meaningOf, needsHtmlBlock } from './block-meaning.ts'
import { asWord, putSources, spellings } from './block-spelling.ts'
import { passagesOf, readEditorBlocks } from './editor-document.ts'
import { SOURCE_ATTRIBUTE } from './editor-markup.ts'

/** Begins with a letter, and has no sign that means anything in markdown. */
const PLAIN_PROSE = /^\p{L}[^&<\\`*_[~|\n]*$/u

/** What the editor's elements say for its own use, or needlessly. */
const OWN_ATTRIBUTE = /^(table style|br data-hard|a (target|rel)|t[dh] (colspan|rowspan)=1$)/

const written = new WeakMap<EditorNode, string>()

/** The editor's document as markdown. What nobody has edited stays as it was written. */
export const serializeEditorMarkdown = (editor: Editor) =>
  joinBlocks(editor, block => {
    const text = writeBlock(editor, block)
    written.set(block, text)
    return text
  })

/** For when that fails: what was edited since it last worked gives only its words. */
export const wordsOfEditor = (editor: Editor) =>
  joinBlocks(editor, block => block.textBetween(0, block.content.size, '\n\n', '\n'))

function joinBlocks(editor: Editor, write: (block: EditorNode) => string) {
  const texts = Array.from(
    passagesOf(editor.state.doc),
    ({ block, source }) => source ?? written.get(block) ?? write(block),
  )
  return texts.filter(Boolean).join('\n\n')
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

/** A block that wouldn't read back the same is one line of HTML. */
function writeBlock(editor: Editor, block: EditorNode) {
  if (block.type.name === 'sourceBlock') return String(block.attrs.source)
  const json = block.toJSON() as JSONContent
  if (needsHtmlBlock(json)) return asHtmlLine(block)
  const only = json.type === 'paragraph' && json.content?.length === 1 ? json.content[0]! : {}
  if (!only.marks && PLAIN_PROSE.test(only.text ?? '')) return only.text!.trimEnd()
  const meaning = meaningOf(json)
  if (!meaning) return ''

  try {
    for (const text of spellings(json, node =>
      editor.markdown!.serialize({ type: 'doc', content: [node] }),
    )) {
      const read = readEditorBlocks(block.type.schema, text).map(node => meaningOf(node.toJSON()))
      if (read.join('') === meaning) return text
    }
  } catch (error) {
    console.error('A block that markdown fails on', error) // its words are written all the same
  }
  return asHtmlLine(block)
}

function asHtmlLine(block: EditorNode) {
  const inert = document.implementation.createHTMLDocument() // its pictures don't load
  inert.body.append(DOMSerializer.fromSchema(block.type.schema).serializeNode(block, { document: inert }))
  for (const own of inert.body.querySelectorAll('colgroup, label > span')) own.remove()
  for (const element of inert.body.querySelectorAll('table, br, a, td, th'))
    for (const { name, value } of [...element.attributes])
      if (OWN_ATTRIBUTE.test(`${element.localName} ${name}=${value}`)) element.removeAttribute(name)
  const sources: string[] = []
  for (const atom of inert.body.querySelectorAll(`[${SOURCE_ATTRIBUTE}]`)) {
    const source = atom.textContent.replaceAll('\n', ' ')
    const isTag = source.startsWith('<')
    if (isTag) sources.push(source)
    atom.replaceWith(isTag ? asWord(source) : source)
  }
  return putSources(inert.body.innerHTML.replaceAll('\n', '&#10;'), sources)
}

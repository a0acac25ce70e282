import type { Editor } from '@tiptap/core'
import type { Fragment, Node as EditorNode, Slice } from '@tiptap/pm/model'
import { documentText } from '#creative-core/document-text'
import { asHtmlLine } from './block-html.ts'
import { meaningOf, meansTheSame, needsHtmlBlock } from './block-meaning.ts'
import { spellings } from './block-spelling.ts'
import { readEditorBlocks, sourceOf, writeEditorDocument } from './editor-document.ts'

/** Begins with a letter, and has no sign that means anything in markdown. */
const PLAIN_PROSE = /^\p{L}[^&<\\`*_[~|\n]*$/u

const written = new WeakMap<EditorNode, string>()

/** The editor's document as markdown. What nobody has edited stays as it was written. */
export const serializeEditorMarkdown = ({ state }: Pick<Editor, 'state'>) =>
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

/** What other programs get of a selection: its markdown, or just the words where it lies within one line. */
export function copiedText({ content, openStart, openEnd }: Slice) {
  const first = content.firstChild
  if (!first) return ''
  const line = lineAround(content, Math.min(openStart, openEnd))
  if (line) return line.textBetween(0, line.content.size, '\n', leafText)
  // some cells of a table come without it, an item without its list, and a picture without its line
  const around = first.type.schema.topNodeType.contentMatch.findWrapping(first.type)?.[0]
  return documentText(
    (around ? [around.create(null, content)] : content.content)
      .map(block => writeBlock(block))
      .filter(Boolean)
      .join('\n\n'),
  )
}

/** The one line that a selection has a part of. Of a single cell, its words are meant, too. */
export function lineAround(
  { firstChild: first, childCount }: Fragment,
  depth: number,
): EditorNode | undefined {
  if (!first || childCount > 1) return
  if (first.isTextblock) return first
  return depth > 0 || isOfTable(first) ? lineAround(first.content, depth - 1) : undefined
}
const isOfTable = ({ type }: EditorNode) => /^table(Row|Cell|Header)$/.test(type.name)

/** Comments and tags aren't seen. */
const leafText = ({ type, attrs }: EditorNode) =>
  type.name !== 'sourceInline' ? '\n' : attrs.source.startsWith('<') ? '' : attrs.source

/** Alone, "<div" is text, but it takes in a line below it. */
const OPEN_TAG = /<[^\s<>]*$/

/** A block that wouldn't read back the same is one line of HTML. */
function writeBlock(block: EditorNode) {
  const only = block.type.name === 'paragraph' && block.childCount === 1 ? block.firstChild! : undefined
  if (only && !only.marks.length && PLAIN_PROSE.test(only.text ?? '') && !needsHtmlBlock(block))
    return only.text!.trimEnd()
  if (!meaningOf(block)) return ''
  try {
    const isRead = (text: string) =>
      meansTheSame(block, readEditorBlocks(block.type.schema, text.replace(OPEN_TAG, '$&\n')))
    for (const text of spellings(block)) {
      const asBefore = withEntities(text, sourceOf(block))
      if (asBefore !== text && isRead(asBefore)) return asBefore
      if (isRead(text)) return text
    }
  } catch (error) {
    console.error('A block that markdown fails on', error) // its words are written all the same
  }
  return asHtmlLine(block)
}

/** Such as "&lt;Array&gt;" and "AT&amp;T". */
const WITH_ENTITIES = /&lt;[^\s&<>]{0,40}&gt;|[^\s&<>]{0,20}&(?!lt;)#?\w+;[^\s&<>]{0,20}/g
const entityText = (entity: string) => new DOMParser().parseFromString(entity, 'text/html').body.textContent

/** Other readers would take "&lt;Array&gt;" for a tag without its entities: whoever wrote them keeps them. */
function withEntities(text: string, source: string) {
  if (!source.includes('&')) return text
  const spelled = new Map(
    source.match(WITH_ENTITIES)?.map(word => [word.replace(/&[#\w]+;/g, entityText), word] as const),
  )
  const plain = [...spelled.keys()]
    .filter(word => word.trim())
    .sort((one, other) => other.length - one.length)
  if (!plain.length) return text
  // a sign that stood alone is none within an address
  const pattern = (word: string) => (word === '&' ? '(?<!\\S)&(?!\\S)' : RegExp.escape(word))
  const found = new RegExp(plain.map(pattern).join('|'), 'g')
  return text.replace(found, word => spelled.get(word)!)
}

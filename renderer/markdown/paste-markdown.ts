import type { Editor } from '@tiptap/core'
import {
  Fragment,
  Slice,
  type Mark,
  type NodeType,
  type Node as EditorNode,
  type ResolvedPos,
  type Schema,
} from '@tiptap/pm/model'
import type { EditorState, Selection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { readEditorBlocks } from './editor-document.ts'
import { isInCell } from './editor-extensions.ts'
import { followedText } from './follow-origin.ts'
import { fitPlainText } from './pasted-text.ts'

/** Text on the clipboard is read as markdown, HTML by the editor. The answer says whether this was text. */
export function pasteMarkdown(editor: Editor, data: DataTransfer | null, path: string) {
  if (!data || !editor.isEditable) return false
  const [html, copied] = [data.getData('text/html'), data.getData('text/plain')]
  if (editor.isActive('codeBlock'))
    return !html && copied !== '' && insertCode(editor, copied.replace(/\r\n?/g, '\n'))
  if (html) return isInCell(editor) && !/<table/i.test(html) && insertLines(editor, copied)
  const text = data.getData('text/markdown') || fitPlainText(copied)
  return text !== '' && insertMarkdown(editor, followedText(text, data, path), copied)
}

const insertCode = (editor: Editor, code: string) =>
  editor.commands.command(({ tr }) => !!tr.insertText(code).scrollIntoView())

/** Cells have no blocks: there, each line of a longer text ends in a break. */
const insertLines = (editor: Editor, copied: string) =>
  copied.trim().includes('\n') &&
  editor.commands.insertContent(Fragment.from(cellLines(editor.schema, copied)))

function cellLines(schema: Schema, copied: string) {
  const [first, ...others] = copied
    .trim()
    .split(/\s*\n\s*/)
    .map(line => schema.text(line))
  return [first!, ...others.flatMap(line => [schema.nodes.hardBreak!.create(), line])]
}

/** Each of the selected cells, as with a table that is copied. */
function fillCells(editor: Editor, cells: CellSelection, words: readonly EditorNode[]) {
  const paragraph = editor.schema.nodes.paragraph!.create(null, words)
  return editor.commands.command(({ tr }) => {
    cells.forEachCell(({ content }, at) => {
      const start = tr.mapping.map(at + 1)
      tr.replaceWith(start, start + content.size, paragraph)
    })
    return true
  })
}

/**
 * One paragraph joins the line that the caret is in, with its marks; only several blocks stand by themselves. `copied`
 * is what `text` was made of.
 */
export function insertMarkdown(editor: Editor, text: string, copied: string) {
  const { schema, selection } = editor.state
  const { $from } = selection
  const line = text.trim()
  if (!line) return false // the editor itself knows what blanks are
  const isLine = !line.includes('\n')
  const blocks =
    isLine && $from.parent.isTextblock && $from.parentOffset
      ? [lineBehindWords(schema, line)]
      : readEditorBlocks(schema, text)
  const [first, ...others] = blocks
  const isParagraph = first?.type.name === 'paragraph' && !others.length
  if (selection instanceof CellSelection)
    return fillCells(editor, selection, isParagraph ? first.children : cellLines(schema, copied))
  const isPlain = isLine && isParagraph && first.children.every(node => node.isText && !node.marks.length)
  const item = isLine ? undefined : itemOf($from)
  // in an empty line, a paragraph stays as it is spelled
  const isAlone = $from.parent.type === first?.type && !$from.parent.childCount && !isPlain && !item
  if (!isParagraph || isAlone)
    return (
      (isInCell(editor) && insertLines(editor, copied)) ||
      editor.commands.insertContent(Fragment.from(blocks))
    )
  // backslashes stay where nothing else has a meaning
  const isLiteral = isPlain || editor.isActive('code')
  const words = isLiteral ? [schema.text(line.replace(/\s*\n\s*/g, ' '))] : first.children
  const joining = withMarksAround(
    partedFromWords(words, copied || text, selection, item !== undefined),
    editor.state,
  )
  const slice = item ? itemsOf(joining, item) : linesOf(joining, $from.parent)
  return editor.commands.command(({ tr }) => !!tr.replaceSelection(slice).scrollIntoView())
}

/** There, no sign begins a list or heading, as when it is typed. */
function lineBehindWords(schema: Schema, line: string) {
  const word = 'x '
  return readEditorBlocks(schema, word + line)[0]!.cut(word.length)
}

/** A paragraph, and what parted it from others in `copied`: a blank, unless there is one, or the end of an item. */
function partedFromWords(
  paragraph: readonly EditorNode[],
  copied: string,
  { $from, $to }: Selection,
  isInList: boolean,
) {
  const { schema } = $from.parent.type
  function gap([blanks]: RegExpExecArray, node: EditorNode | null, place: number) {
    const beside = node && (node.text?.at(place) ?? node.type.name)
    const isLineEnd = blanks.includes('\n')
    if (isInList && isLineEnd && beside) return [schema.nodes.hardBreak!.create()]
    return !blanks || (beside ? !beside.trim() : isLineEnd) ? [] : [schema.text(' ')]
  }
  return [
    ...($from.parentOffset ? gap(/^\s*/.exec(copied)!, $from.nodeBefore, -1) : []),
    ...paragraph,
    ...gap(/\s*$/.exec(copied)!, $to.nodeAfter, 0),
  ]
}

function withMarksAround(words: readonly EditorNode[], { selection, storedMarks }: EditorState) {
  const { $from, $to, empty } = selection
  const around = storedMarks ?? (empty ? $from.marks() : $from.marksAcross($to)) ?? []
  return words.map(node =>
    node.mark(node.marks.reduce<readonly Mark[]>((marks, mark) => mark.addToSet(marks), around)),
  )
}

const isBreak = ({ type }: EditorNode) => type.name === 'hardBreak'

function itemOf($from: ResolvedPos) {
  const { type } = $from.node(Math.max(0, $from.depth - 1))
  return /Item$/.test(type.name) && $from.parent.type.name === 'paragraph' ? type : undefined
}

/** In a list, each line is an item, as if it were typed. */
function itemsOf(words: readonly EditorNode[], item: NodeType) {
  const lines: EditorNode[][] = [[]]
  for (const node of words)
    if (isBreak(node)) lines.push([])
    else lines.at(-1)!.push(node)
  const { paragraph } = item.schema.nodes
  return new Slice(Fragment.from(lines.map(line => item.create(null, paragraph!.create(null, line)))), 2, 2)
}

/** A heading has but one: the others stand below it. */
function linesOf(words: readonly EditorNode[], { type }: EditorNode) {
  const end = words.findIndex(isBreak)
  if (end < 0 || type.name !== 'heading') return new Slice(Fragment.from(words), 0, 0)
  const parts = [words.slice(0, end), words.slice(end + 1)]
  return new Slice(Fragment.from(parts.map(part => type.schema.nodes.paragraph!.create(null, part))), 1, 1)
}

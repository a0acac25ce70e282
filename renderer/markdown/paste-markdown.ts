import type { Editor } from '@tiptap/core'
import { Fragment, Slice, type Mark, type Node as EditorNode, type Schema } from '@tiptap/pm/model'
import type { EditorState, Selection } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { SENTENCE_SIGN } from './east-asian-marks.ts'
import { readEditorBlocks } from './editor-document.ts'
import { isInCell } from './editor-extensions.ts'
import { followedText } from './follow-origin.ts'
import { isBreak, itemOf, itemsOf, pasteItems } from './paste-into-list.ts'
import { fillCells, pasteIntoTable } from './paste-into-table.ts'
import { fitPlainText } from './pasted-text.ts'

/** Text on the clipboard is read as markdown, HTML by the editor. The answer says whether this was text. */
export function pasteMarkdown(editor: Editor, data: DataTransfer | null, path: string, slice: Slice) {
  if (!data || !editor.isEditable) return false
  const [html, copied] = [data.getData('text/html'), data.getData('text/plain')]
  if (editor.isActive('codeBlock'))
    return !html && copied !== '' && insertCode(editor, copied.replace(/\r\n?/g, '\n'))
  if (html) {
    const isWhole = html.includes('Apple-interchange-newline') // a line was copied with its end
    return (
      pasteAddress(editor, slice) ||
      pasteIntoTable(editor, slice) ||
      pasteItems(editor, slice, isWhole) ||
      (isWhole && pasteAbove(editor, slice))
    )
  }
  const text = data.getData('text/markdown') || fitPlainText(copied)
  return text !== '' && insertMarkdown(editor, followedText(text, data, path), copied)
}

/** An address becomes the link of the words or the picture that it is pasted over, but another one gives way to it. */
function pasteAddress(editor: Editor, slice: Slice) {
  const { selection } = editor.state
  const href = addressIn(slice)
  const isInLine = selection.$from.parent.isTextblock && selection.$from.sameParent(selection.$to)
  if (!href || !isInLine || selection.empty) return false
  return addressIn(selection.content())
    ? insertMarkdown(editor, href, href)
    : editor.commands.setLink({ href })
}

/** Alone, with no sentence that goes on right behind it. */
function addressIn({ content }: Slice) {
  const text = content.textBetween(0, content.size, ' ', ' ')
  return /^https?:\/\/\S+$/.test(text) && !SENTENCE_SIGN.test(text) ? text : undefined
}

/** Whole lines stay apart from the one that they are pasted before. */
function pasteAbove({ state: { selection }, commands }: Editor, { content, openStart }: Slice) {
  const { $from, $to } = selection
  if ($to.parentOffset || !$to.parent.childCount) return false
  const item = itemOf($from)
  const lines = item
    ? new Slice(Fragment.from(item.create(null, content)), openStart + 1, 0)
    : new Slice(content, openStart, 0)
  return commands.command(({ tr }) => !!tr.replaceSelection(lines).scrollIntoView())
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
  const inCell = isInCell(editor)
  const isAtEnd = $from.parentOffset > 0 && selection.$to.pos === selection.$to.end() && !inCell
  // a copied line that begins with a break is one of its own, and so is an item right behind the words of another
  const startsAnew = isAtEnd && /^\s*\n/.test(copied)
  const isBehindItem = isAtEnd && selection.empty && itemOf($from) && /\S$/.test($from.nodeBefore!.text ?? '')
  const isItem = (startsAnew || isBehindItem) && /^[-*+] /.test(line)
  const joinsLine = isLine && !isItem && (inCell || ($from.parent.isTextblock && $from.parentOffset > 0))
  const blocks = joinsLine ? [lineBehindWords(schema, line)] : readEditorBlocks(schema, text)
  const [first, ...others] = blocks
  const isParagraph = first?.type.name === 'paragraph' && !others.length
  const isTable = first?.type.name === 'table' && !others.length
  // markdown has an empty heading where no column has a name
  const [heading, ...rows] = isTable ? first.children : []
  const isNameless = rows.length > 0 && heading!.children.every(({ content }) => content.size <= 2)
  const pasted = new Slice(Fragment.from(isNameless ? rows : blocks), 0, 0)
  // over a word, a single item takes just its place
  const standsAlone = !isLine || isItem || selection.empty
  if ((isTable && pasteIntoTable(editor, pasted)) || pasteItems(editor, pasted, true, standsAlone))
    return true
  if (selection instanceof CellSelection)
    return editor.commands.command(({ tr }) => {
      fillCells(tr, selection, [[isParagraph ? first.children : cellLines(schema, copied)]])
      return true
    })
  const isPlain = isLine && isParagraph && first.children.every(node => node.isText && !node.marks.length)
  const item = isLine && !startsAnew ? undefined : itemOf($from)
  // in an empty line, a paragraph stays as it is spelled
  const isAlone = $from.parent.type === first?.type && !$from.parent.childCount && !isPlain && !item
  if (!isParagraph || isAlone || (startsAnew && !item))
    return (inCell && insertLines(editor, copied)) || editor.commands.insertContent(Fragment.from(blocks))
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

/** There, and in a cell, no sign begins a list or heading, as when it is typed. */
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

/** A heading has but one: the others stand below it. */
function linesOf(words: readonly EditorNode[], { type }: EditorNode) {
  const end = words.findIndex(isBreak)
  if (end < 0 || type.name !== 'heading') return new Slice(Fragment.from(words), 0, 0)
  const parts = [words.slice(0, end), words.slice(end + 1)]
  return new Slice(Fragment.from(parts.map(part => type.schema.nodes.paragraph!.create(null, part))), 1, 1)
}

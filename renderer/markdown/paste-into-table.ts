import type { Editor } from '@tiptap/core'
import { Fragment, Slice, type Node as EditorNode } from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { cellAround, CellSelection, __pastedCells as pastedCells, TableMap } from '@tiptap/pm/tables'
import { isInCell } from './editor-extensions.ts'
import { numbersOf } from './list-numbers.ts'

/** What stands in a cell: in markdown, one paragraph. */
type Words = readonly EditorNode[]

/** What is pasted into a table becomes part of it: rows are its rows, and all else is words of a cell. */
export function pasteIntoTable(editor: Editor, slice: Slice) {
  const { selection, tr } = editor.state
  const isCells = selection instanceof CellSelection
  if (!slice.size || (!isCells && !isInCell(editor))) return false
  const rows = cellsIn(slice) ?? [[wordsIn(slice.content.content, selection.$from.parentOffset > 0)]]
  const isMany = isCells && selection.ranges.length > 1
  if (isMany && haveRoom(selection, rows)) fillCells(tr, selection, rows)
  else {
    if (isMany) {
      fillCells(tr, selection, [[[]]])
      const start = Math.min(...selection.ranges.map(({ $from }) => $from.pos))
      tr.setSelection(Selection.near(tr.doc.resolve(start)))
    } else if (isCells) tr.setSelection(TextSelection.between(selection.$from, selection.$to))
    if (rows.length === 1 && rows[0]!.length === 1)
      tr.replaceSelection(new Slice(Fragment.from(rows[0]![0]), 0, 0))
    else if (!putRows(tr.deleteSelection(), rows)) return false
  }
  editor.view.dispatch(tr.scrollIntoView().setMeta('uiEvent', 'paste'))
  return true
}

/** The words of each cell, if cells were copied. */
export function cellsIn(slice: Slice): Words[][] | undefined {
  return pastedCells(slice)?.rows.map(({ content }) =>
    content.flatMap(({ children, attrs }) => [
      wordsIn(children),
      ...Array<Words>(attrs.colspan - 1).fill([]),
    ]),
  )
}

/** Each line of a longer text ends in a break; so does the one that it is pasted behind, if its end was copied. */
function wordsIn(blocks: Words, isBehindWords = false): Words {
  const [only, ...others] = blocks
  if (!only || only.isInline) return blocks
  if (!others.length && only.type.name === 'paragraph') return only.children
  if (!others.length && only.childCount === 1 && !only.isTextblock)
    return wordsIn(only.children, isBehindWords)
  const { hardBreak } = only.type.schema.nodes
  const isWord = (node?: EditorNode) => node && node.type !== hardBreak
  const words = blocks
    .flatMap((block, index) => linesIn(block, isBehindWords && !index))
    .flatMap(line => [hardBreak!.create(), ...(line.some(({ text }) => text?.trim() !== '') ? line : [])])
    .slice(1)
  const first = isBehindWords ? 0 : words.findIndex(isWord)
  return words.filter((node, index) => isWord(node) || (index >= first && isWord(words[index + 1])))
}

/** Items have their signs, but for one that joins a line. */
function linesIn(block: EditorNode, joins = false): Words[] {
  const { type, attrs, children } = block
  const textOf = (words: string) => type.schema.text(words)
  if (type.isInline) return [[block]]
  if (type.isTextblock && !type.spec.code) return [children]
  if (type.name === 'tableRow')
    return [children.flatMap((cell, index) => [...(index ? [textOf(' ')] : []), ...wordsIn(cell.children)])]
  const source: string = attrs.source ?? (type.spec.code ? block.textContent : '')
  if (source) return source.split('\n').map(line => (line ? [textOf(line)] : []))
  const lines = children.map((child, index) => linesIn(child, joins && !index))
  if (!type.name.endsWith('List')) return lines.flat()
  const numbers = numbersOf(block)
  return lines.flatMap(([first = [], ...others], index) => {
    const { checked } = children[index]!.attrs
    const sign = numbers.length ? `${numbers[index]}. ` : checked === undefined ? '- ' : checked ? '☑ ' : '☐ '
    return [first.length && !(joins && !index) ? [textOf(sign), ...first] : first, ...others]
  })
}

function areaOf({ $anchorCell, $headCell }: CellSelection) {
  const start = $anchorCell.start(-1)
  return TableMap.get($anchorCell.node(-1)).rectBetween($anchorCell.pos - start, $headCell.pos - start)
}

function haveRoom(cells: CellSelection, rows: readonly Words[][]) {
  const { left, right, top, bottom } = areaOf(cells)
  return rows.length <= bottom - top && rows.every(({ length }) => length <= right - left)
}

/** Each of the selected cells, also where fewer were copied. */
export function fillCells(tr: Transaction, cells: CellSelection, rows: readonly Words[][]) {
  const { left, right } = areaOf(cells)
  let index = 0
  cells.forEachCell(({ content }, at) => {
    const row = rows[Math.floor(index / (right - left)) % rows.length]!
    const words = row[(index++ % (right - left)) % row.length]
    const from = tr.mapping.map(at + 1)
    tr.replaceWith(from, from + content.size, tr.doc.type.schema.nodes.paragraph!.create(null, words))
  })
}

/**
 * Rows fill the empty cells from the caret on, and where there are words, they are new ones. What their cells were doesn't
 * matter. The answer says whether the table is one that markdown has.
 */
function putRows(tr: Transaction, pasted: readonly Words[][]) {
  const $cell = cellAround(tr.selection.$from)!
  const table = $cell.node(-1)
  const rows = table.children.map(({ children }) => children)
  if (rows.flat().some(({ attrs }) => attrs.colspan > 1 || attrs.rowspan > 1)) return false
  const { tableRow, tableHeader, tableCell, paragraph } = table.type.schema.nodes
  const copied = Math.max(...pasted.map(({ length }) => length))
  const width = Math.max(rows[0]!.length, copied)
  const left = Math.min($cell.index(), width - copied)
  const isFree = (row?: Words) =>
    row?.slice(left, left + copied).every(({ textContent, content }) => !textContent && content.size <= 2)
  let top = $cell.index(-1)
  let free = 0
  while (free < pasted.length && isFree(rows[top + free])) free++
  if (!free) top++
  rows.splice(top + free, 0, ...pasted.slice(free).map(() => []))
  const cellAt = (row: number, column: number) => {
    const present = rows[row]![column]
    const words = pasted[row - top]?.[column - left]
    if (present && !words) return present
    const content = paragraph!.create(null, words)
    if (present) return present.copy(Fragment.from(content))
    return (row ? tableCell : tableHeader)!.create({ align: rows[0]![column]?.attrs.align }, content)
  }
  const whole = table.copy(
    Fragment.from(
      rows.map((_, row) =>
        tableRow!.create(
          null,
          Array.from({ length: width }, (_, column) => cellAt(row, column)),
        ),
      ),
    ),
  )
  const start = $cell.before(-1)
  const end = TableMap.get(whole).positionAt(top + pasted.length - 1, left + copied, whole)
  tr.replaceWith(start, start + table.nodeSize, whole)
  tr.setSelection(Selection.near(tr.doc.resolve(start + 1 + end), -1))
  return true
}

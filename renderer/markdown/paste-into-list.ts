import type { Editor } from '@tiptap/core'
import { Fragment, Slice, type Node as EditorNode, type NodeType, type ResolvedPos } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import { cellsIn } from './paste-into-table.ts'

/** The size of what an item has that nothing was written into. */
const EMPTY = 2

/**
 * In a list, the items of another one are its own, and so are the cells of a column that have words. What was copied as a
 * whole joins no words beside it, and nor does a single item that `standsAlone`.
 */
export function pasteItems({ state, commands }: Editor, slice: Slice, isWhole: boolean, standsAlone = false) {
  const { $from, $to } = state.selection
  const item = itemOf($from)
  if (!item) return false
  const paragraph = state.schema.nodes.paragraph!
  const [outer, ...others] = slice.content.content
  const column = cellsIn(slice)?.filter(row => row.some(({ length }) => length))
  const isColumn = !!column?.length && column.every(({ length }) => length === 1)
  if (!isColumn && (others.length || !isList(outer))) return false
  const list = writtenList(outer!)
  // a plain list has no boxes, and of a single task only the words were copied
  if (list.type.name === 'taskList' && item.name !== 'taskItem' && (isWhole || list.childCount > 1))
    return commands.command(({ tr }) => !!putList(tr.deleteSelection(), list).scrollIntoView())
  const items = isColumn
    ? column.map(([words]) => item.create(null, paragraph.create(null, words)))
    : list.children.map(({ attrs, content }) => item.create({ ...attrs, checked: !!attrs.checked }, content))
  if (standsAlone || ((isWhole || isColumn) && items.length > 1)) {
    const isAbove = $from.pos === $to.pos && $from.pos === $from.start(-1) + 1 && $from.parent.childCount > 0
    // that item keeps its tick
    if (isAbove) return commands.command(({ tr }) => !!tr.insert($from.before(-1), items).scrollIntoView())
    const empty = item.create(null, paragraph.create())
    if ($from.parentOffset) items.unshift(empty)
    if ($to.parentOffset < $to.parent.content.size && items.at(-1)!.content.size > EMPTY) items.push(empty)
  }
  return commands.command(
    ({ tr }) => !!tr.replaceSelection(Slice.maxOpen(Fragment.from(items))).scrollIntoView(),
  )
}

const isList = (node?: EditorNode | null) => node?.type.name.endsWith('List')

/** Items of an inner list come with the outer ones, in which nothing else is. */
function writtenList(list: EditorNode): EditorNode {
  const { lastChild: inner, content } = list.firstChild!
  const isAround = list.childCount === 1 && isList(inner) && content.size - inner!.nodeSize <= EMPTY
  return isAround ? writtenList(inner!) : list
}

/** Between the items of another one: above or below that with the caret, or in its place if it is empty. */
function putList(tr: Transaction, list: EditorNode) {
  const { $from } = tr.selection
  if (!itemOf($from)) return tr.replaceSelectionWith(list) // the whole one around it was selected
  const around = $from.node(-2)
  const part = (from: number, to?: number) => {
    const items = around.children.slice(from, to)
    return items.length ? [around.copy(Fragment.from(items))] : []
  }
  const index = $from.index(-2)
  const isEmpty = $from.node(-1).content.size === EMPTY
  const isAtStart = !$from.parentOffset && !$from.index(-1)
  const above = part(0, isAtStart ? index : index + 1)
  const start = $from.before(-2)
  tr.replaceWith(start, $from.after(-2), [...above, list, ...part(isAtStart && !isEmpty ? index : index + 1)])
  const end = start + (above[0]?.nodeSize ?? 0) + list.nodeSize
  return tr.setSelection(Selection.near(tr.doc.resolve(end), -1))
}

export const isBreak = ({ type }: EditorNode) => type.name === 'hardBreak'

/** Of which kind the item is that the caret is in. */
export function itemOf($from: ResolvedPos) {
  const { type } = $from.node(Math.max(0, $from.depth - 1))
  return /Item$/.test(type.name) && $from.parent.type.name === 'paragraph' ? type : undefined
}

/** In a list, each line is an item, as if it were typed. */
export function itemsOf(words: readonly EditorNode[], item: NodeType) {
  const lines: EditorNode[][] = [[]]
  for (const node of words)
    if (isBreak(node)) lines.push([])
    else lines.at(-1)!.push(node)
  const { paragraph } = item.schema.nodes
  return new Slice(Fragment.from(lines.map(line => item.create(null, paragraph!.create(null, line)))), 2, 2)
}

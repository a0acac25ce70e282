import { Extension } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node as EditorNode } from '@tiptap/pm/model'
import { Plugin, type Transaction } from '@tiptap/pm/state'
import { numbersOf } from './list-numbers.ts'

/**
 * Items keep their numbers when a line is put between them, or one of them becomes such a line. Once nothing stands
 * between the parts any more, they are one list again; so is what is typed below a list with a later number.
 */
export const listParts = Extension.create({
  name: 'listParts',
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, { doc: before }, { doc: now, tr }) {
        const isShown = (change: Transaction) =>
          isHistoryTransaction(change) || change.getMeta('preventUpdate')
        if (before === now || transactions.some(isShown)) return null
        const start = before.content.findDiffStart(now.content)
        if (start === null) return null
        countOn(tr, before, start)
        joinParts(tr, before, start)
        return tr.docChanged ? tr : null
      },
    }),
  ],
})

const isList = ({ type }: EditorNode) => type.name.endsWith('List')
const isCounted = ({ attrs }: EditorNode) => typeof attrs.start === 'number'

function countOn(tr: Transaction, before: EditorNode, start: number) {
  const end = before.content.findDiffEnd(tr.doc.content)!
  const known = new Map<EditorNode, { list: EditorNode; index: number; depth: number }>()
  before.nodesBetween(Math.min(start, end.a), Math.max(start, end.a), (list, at) => {
    if (!isCounted(list)) return
    const { depth } = before.resolve(at)
    list.children.forEach((item, index) => known.set(item, { list, index, depth }))
  })
  if (!known.size) return
  tr.doc.nodesBetween(Math.min(start, end.b), Math.max(start, end.b), (part, at, parent, place) => {
    const first = isCounted(part) ? part.firstChild! : undefined
    const { list, index = 0, depth } = (first && known.get(first)) ?? {}
    if (!list || !index || first!.attrs.value !== null || tr.doc.resolve(at).depth !== depth) return
    const isBelow = parent!.children.slice(0, place).some(above => above.firstChild === list.firstChild)
    // what is left of "1. 2. 3." without its beginning is counted anew
    if (!isBelow && list.attrs.start === 1) return
    const above = list.children.slice(0, index)
    const empty = index - 1 - above.findLastIndex(item => item.textContent || item.childCount > 1)
    tr.setNodeAttribute(at, 'start', numbersOf(list)[index]! - empty)
  })
}

function joinParts(tr: Transaction, before: EditorNode, start: number) {
  const $start = tr.doc.resolve(start)
  const places = Array.from({ length: $start.depth }, (_, depth) => $start.after(depth + 1))
  for (const place of [start, ...places]) {
    const { nodeBefore: above, nodeAfter: below } = tr.doc.resolve(place)
    if (!above || above.type !== below?.type || !isList(below) || above.attrs.sign !== below.attrs.sign)
      continue
    const isTyped = place === start && isOfLine(below, before.resolve(start).nodeAfter)
    if (!isTyped && !isReached(below, before, tr.doc, place)) continue
    const [last, next] = [numbersOf(above).at(-1), numbersOf(below)[0]]
    if (last !== undefined && next !== undefined) {
      if (next <= last) continue // it has a numbering of its own
      if (next > last + 1) tr.setNodeAttribute(place + 1, 'value', next)
    } else if (last !== next) continue
    return void tr.join(place)
  }
}

/** Whether a line has become this list by the sign that was typed before its words. */
const isOfLine = (list: EditorNode, line: EditorNode | null) =>
  line?.isTextblock && list.childCount === 1 && line.textContent.endsWith(list.textContent)

/** What stood between two lists has been deleted. */
function isReached(list: EditorNode, before: EditorNode, now: EditorNode, place: number) {
  const isLess = before.content.size - now.content.size
  if (isLess <= 0) return false
  const { nodeBefore, nodeAfter } = before.resolve(place + isLess)
  return nodeAfter === list && nodeBefore?.type !== list.type
}

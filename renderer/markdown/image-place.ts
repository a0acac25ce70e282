import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { Selection, type Transaction } from '@tiptap/pm/state'

/** Puts a picture there, and says whether the text is still open. Each comes behind the one before. */
export type PutImage = (src: string) => boolean

/**
 * Where something is pasted or dropped now. A picture takes its time to be stored, and comes to this place whatever is
 * written meanwhile; who is writing elsewhere by then goes on there.
 */
export function placeForImages(editor: Editor, drop?: DragEvent): PutImage {
  const { view, state } = editor
  const pointed = drop && view.posAtCoords({ left: drop.clientX, top: drop.clientY })
  if (drop) {
    view.dom.dispatchEvent(new Event('dragend')) // who takes the drop keeps it from the editor, and its line would stay
    view.focus() // the next keys are for this text, such as those that undo
  }
  let { from, to } = pointed ? { from: pointed.pos, to: pointed.pos } : state.selection
  const selected = state.doc.slice(from, to)
  /** The last change of the text, if it was a picture from here: with the next one it is one step of undo. */
  let last: Transaction | undefined
  editor.on('transaction', ({ transaction }) => {
    if (!transaction.docChanged) return
    last = undefined
    if (transaction.getMeta('preventUpdate')) return void (from = to = sameLine(transaction, from))
    from = transaction.mapping.map(from, -1)
    to = Math.max(from, transaction.mapping.map(to, -1))
  })
  return src => {
    if (editor.isDestroyed) return false
    const { doc, schema, selection, tr } = editor.state
    const place = doc.resolve(from)
    const isSelected = doc.slice(from, to).eq(selected) // nobody has written over it
    const start = place.parent.type.spec.code ? place.after() : from
    const end = isSelected ? Math.max(start, to) : start
    const change = last ? tr.setMeta('appendedTransaction', last) : closeHistory(tr)
    change.replaceRangeWith(start, end, schema.nodes.image!.create({ src }))
    const behind = change.mapping.map(end)
    // else the next key would take its place
    const isReplaced = !selection.empty && selection.from >= start && selection.to <= end
    if (isReplaced) change.setSelection(Selection.near(change.doc.resolve(behind), -1))
    view.dispatch(change)
    from = to = behind
    last = change
    return true
  }
}

/** In a text that others have written anew, the place in the same line, or else the end. */
function sameLine({ before, doc }: Transaction, place: number) {
  const { parent, parentOffset } = before.resolve(place)
  let found = Infinity
  doc.descendants((node, at) => {
    const now = at + 1 + parentOffset
    const isNearer = Math.abs(now - place) < Math.abs(found - place)
    if (isNearer && node.isTextblock && node.textContent === parent.textContent) found = now
  })
  return found < Infinity ? found : Selection.atEnd(doc).to
}

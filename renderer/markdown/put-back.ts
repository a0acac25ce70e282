import type { Editor } from '@tiptap/core'
import { Selection, type EditorState } from '@tiptap/pm/state'
import { Mapping, ReplaceStep } from '@tiptap/pm/transform'
import { originOf } from './document-origin.ts'

/** The text before something was copied or cut, right after it, and what has been edited since. */
type Taken = { origin: string; before: EditorState; after: EditorState; since: Mapping }

/**
 * What is copied or cut and pasted in the same place leaves the text as it was. Pasted like anything else, it would become
 * blocks of its own where it begins in the middle of code or of a list, say. The answer says whether it was such a paste.
 */
export function putBackInto(editor: Editor) {
  const { view } = editor
  let before: EditorState
  let taken: Taken | undefined
  for (const type of ['copy', 'cut'] as const) {
    view.dom.addEventListener(type, () => (before = view.state), { capture: true })
    view.dom.addEventListener(type, ({ clipboardData }) => {
      if (!before.selection.empty)
        taken = { origin: originOf(clipboardData), before, after: view.state, since: new Mapping() }
    })
  }
  editor.on('transaction', ({ transaction, appendedTransactions }) => {
    for (const { mapping } of [transaction, ...appendedTransactions]) taken?.since.appendMapping(mapping)
  })
  return (data: DataTransfer) => {
    const change = taken?.origin === originOf(data) ? putBack(taken, view.state) : undefined
    if (change) view.dispatch(change.scrollIntoView())
    return change !== undefined
  }
}

function putBack({ before, after, since }: Taken, { doc, selection, tr }: EditorState) {
  const { start, end } = changedPart(before, after)
  const more = before.doc.content.size - after.doc.content.size
  const [from, to] = [since.map(start, -1), since.map(end, 1)]
  const moved = from - start
  const isThere =
    selection.from === after.selection.from + moved &&
    selection.to === after.selection.to + moved &&
    doc.slice(from, to).eq(after.doc.slice(start, end))
  if (!isThere) return
  try {
    tr.step(new ReplaceStep(from, to, before.doc.slice(start, end + more)))
  } catch {
    return // what stands around it has become something else, such as a list of tasks
  }
  return tr.setSelection(Selection.near(tr.doc.resolve(before.selection.to + moved), -1))
}

/** What differs, and where the caret is left, as it stands in the text after. */
function changedPart(before: EditorState, { doc, selection }: EditorState) {
  const first = before.doc.content.findDiffStart(doc.content)
  if (first === null) return { start: selection.from, end: selection.to }
  const { a, b } = before.doc.content.findDiffEnd(doc.content)!
  // of words that are repeated, both ways find the same ones
  const last = b + Math.max(0, first - Math.min(a, b))
  return { start: Math.min(first, selection.from), end: Math.max(last, selection.to) }
}

import { Extension } from '@tiptap/core'
import { Selection, TextSelection } from '@tiptap/pm/state'

/** Above a text that begins with a front matter or a rule the browser finds no place for the caret, and leaves it where it was. */
export const firstLine = Extension.create({
  name: 'firstLine',
  addKeyboardShortcuts() {
    const go = (selects: boolean) => () => {
      const { state, view } = this.editor
      const { doc, selection, tr } = state
      const first = doc.firstChild?.isAtom && Selection.findFrom(doc.resolve(0), 1, true)
      if (!first) return false
      view.dom.firstElementChild?.scrollIntoView({ block: 'nearest' })
      const anchor = selects ? selection.anchor : first.from
      view.dispatch(tr.setSelection(TextSelection.create(doc, anchor, first.from)).scrollIntoView())
      return true
    }
    return {
      'Ctrl-Home': go(false),
      'Ctrl-Shift-Home': go(true),
      'Meta-ArrowUp': go(false),
      'Meta-Shift-ArrowUp': go(true),
    }
  },
})

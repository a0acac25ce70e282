import { Editor } from '@tiptap/core'
import { Dropcursor, UndoRedo } from '@tiptap/extensions'
import { closeHistory } from '@tiptap/pm/history'
import { DOMSerializer } from '@tiptap/pm/model'
import { EditorState, Selection, TextSelection } from '@tiptap/pm/state'
import type { NodeViewConstructor } from '@tiptap/pm/view'
import { promptModelFromText, type PromptItem, type PromptModel } from '#creative-core/prompt-model'
import { fieldWriters, plainly } from '#renderer/markdown'
import { editorLabels } from './editor-labels.ts'
import { changeDocument, editorRules, modelOf, RULES_CHANGED } from './editor-rules.ts'
import { editorSchema } from './editor-schema.ts'
import { editorTransfer, insertModel } from './editor-transfer.ts'
import { placeOfLine } from './place-of-line.ts'
import { modelToDocument } from './prompt-document.ts'
import './rich-input.css'
import { selectedChips } from './selected-chips.ts'
import { setApart } from './set-apart.ts'

export type RichInputOptions = {
  /** The editor is put into it. */
  element: HTMLElement
  model: PromptModel
  label: () => string
  placeholder: () => string
  /** Rewrites what was written, such as markers into tags. Waits while an input method is at work. */
  rewrite?: (model: PromptModel) => PromptModel
  onChange: (model: PromptModel) => void
  /**
   * The caret stands after this text, which reaches back to the last chip or the start of the line; empty while
   * something is selected. `edited` tells writing from moving.
   */
  onCaret?: (before: string, edited: boolean) => void
  /** Sees keys first, but none that belong to an input method. True when it took the key. */
  onKey?: (event: KeyboardEvent) => boolean
  /** For a field that draws its mentions itself, each into the element given. The answer is called when it goes. */
  drawMention?: (element: HTMLElement, mention: { id: string; name: string }) => () => void
}

export type RichInput = ReturnType<typeof createRichInput>

/** The editor takes in a word that an input method has finished a moment later. */
const AFTER_COMPOSITION = 50
/** As a letter, what stands among the letters. */
const CHIP = '\ufffc'

/** A text field in which things stand among the letters: references in prompts, mentions in messages. */
export function createRichInput(options: RichInputOptions) {
  const { element, model, label, placeholder, rewrite = same => same } = options
  /** What was changed elsewhere while an input method is at work, around the line in which it writes. */
  let waiting: ((written: PromptModel) => PromptModel) | undefined

  const editor: Editor = new Editor({
    element,
    injectCSS: false,
    enableInputRules: false,
    enablePasteRules: false,
    extensions: [
      ...editorSchema,
      UndoRedo,
      Dropcursor.configure({ color: 'var(--color-accent)', width: 2 }),
      editorTransfer,
      editorLabels({ label, placeholder }),
      selectedChips,
      editorRules({ apply: rewrite, waiting: () => editor.view.composing }),
    ],
    content: modelToDocument(rewrite(model)),
    editorProps: {
      handleKeyDown: (_, event) => {
        if (options.onKey?.(event)) return true
        return event.key === 'Enter' && editor.chain().splitBlock().scrollIntoView().run()
      },
      ...(options.drawMention && { nodeViews: { chip: ownChips(options.drawMention) } }),
      handleScrollToSelection: () => scrollToCaret(),
      handleDOMEvents: {
        // the editor itself would mark each Escape as done, and nothing around it would close
        keydown(_, event) {
          if (event.key !== 'Escape') return false
          if (options.onKey?.(event)) event.preventDefault()
          return true
        },
        compositionend: () => void setTimeout(settle, AFTER_COMPOSITION),
      },
    },
    onTransaction({ transaction }) {
      if (!editor.view.composing) tellCaret(transaction.docChanged)
    },
    onUpdate: () => options.onChange(currentModel()),
  })

  /** Only within the field: whatever is around it, such as a canvas, must not move. */
  function scrollToCaret() {
    const caret = editor.view.coordsAtPos(editor.state.selection.head)
    const box = element.getBoundingClientRect()
    const zoom = box.height / element.offsetHeight || 1
    element.scrollTop += (Math.min(0, caret.top - box.top) + Math.max(0, caret.bottom - box.bottom)) / zoom
    return true
  }

  function tellCaret(edited: boolean) {
    const { $from, empty } = editor.state.selection
    options.onCaret?.((empty && $from.nodeBefore?.text) || '', edited)
  }

  /** With what waits to be shown: so that it isn't written over, and no order goes out without it. */
  function currentModel() {
    const written = modelOf(editor.state.doc)
    return waiting?.(written) ?? written
  }

  function settle() {
    if (editor.isDestroyed || editor.view.composing) return
    if (waiting) show(currentModel())
    refresh()
    tellCaret(true)
  }

  /** Shows what was changed elsewhere, as one step that can be undone. The caret goes with its line. */
  function show(next: PromptModel) {
    const { $anchor, $head } = editor.state.selection
    const [before, after] = [rewrite(modelOf(editor.state.doc)), rewrite(next)]
    const at = $head.index(0)
    const place = placeOfLine(before, at, after)
    waiting = undefined
    if (editor.view.composing) {
      // before this shows, an Enter may follow the word on a busy page, or a held Backspace that joins lines
      waiting = written => {
        if (place < 0) return after
        const more = written.length - before.length
        if (more < 0) return after.toSpliced(Math.max(0, place - at), before.length, ...written)
        return after.toSpliced(place, 1, ...written.slice(at, at + 1 + more))
      }
      return
    }
    const change = changeDocument(editor.state, after)
    if (!change) return
    const line = change.doc.maybeChild(place)
    if (line?.content.size === $head.parent.content.size && $anchor.sameParent($head)) {
      const start = change.doc.resolve(0).posAtIndex(place) + 1
      const [anchor, head] = [start + $anchor.parentOffset, start + $head.parentOffset]
      change.setSelection(TextSelection.create(change.doc, anchor, head))
    }
    editor.view.dispatch(closeHistory(change).setTime(0)) // the next letter is a step of its own
  }

  /** Rewrites again, after what `rewrite` goes by has changed, and words the labels anew. */
  function refresh() {
    // Browsers tell of the caret's last step a moment late; a change before that would take the step back.
    setTimeout(() => {
      if (editor.isDestroyed) return
      editor.view.dispatch(editor.state.tr.setMeta(RULES_CHANGED, true).setMeta('addToHistory', false))
    })
  }

  const insert = (inserted: PromptModel) => editor.view.dispatch(insertModel(editor.state, inserted))
  fieldWriters.set(editor.view.dom, typed => insert(promptModelFromText(plainly(typed))))

  const caretToEnd = () =>
    editor.view.dispatch(editor.state.tr.setSelection(Selection.atEnd(editor.state.doc)).scrollIntoView())

  /** Begins anew with the caret at the end. Unless `undoable`, there is no way back to what stood there. */
  function reset(next: PromptModel, undoable: boolean) {
    show(next)
    const { doc, plugins } = editor.state
    if (!undoable) editor.view.updateState(EditorState.create({ doc, plugins }))
    caretToEnd()
  }

  return {
    show,
    reset,
    caretToEnd,
    enable: (enabled: boolean) => editor.setEditable(enabled, false),
    refresh,
    model: currentModel,
    insertText: (text: string) => insert(promptModelFromText(text)),
    /** With a space to the words on both sides, where there is none. */
    insertSentence(text: string) {
      const { $from, $to } = editor.state.selection
      const before = $from.parent.textBetween(0, $from.parentOffset, '', CHIP)
      const after = $to.parent.textBetween($to.parentOffset, $to.parent.content.size, '', CHIP)
      insert(promptModelFromText(setApart(text, before, after)))
    },
    insertItem: (item: PromptItem) => insert([[item]]),
    /** Takes away characters before the caret. */
    deleteBefore(count: number) {
      const { from } = editor.state.selection
      editor.view.dispatch(editor.state.tr.delete(from - count, from))
    },
    /** Where the character stands that is so many before the caret. */
    placeBefore: (count: number) => editor.view.coordsAtPos(editor.state.selection.from - count),
    /** Gives the focus back to where the caret was. */
    focus: () => editor.view.focus(),
    /** Takes the focus, with the caret after all that is written. */
    focusEnd() {
      caretToEnd()
      editor.view.focus()
    },
    destroy: () => editor.destroy(),
  }
}

const ownChips =
  (draw: NonNullable<RichInputOptions['drawMention']>): NodeViewConstructor =>
  node => {
    const { chip } = node.attrs
    if (chip.type !== 'Mention') return DOMSerializer.renderSpec(document, node.type.spec.toDOM!(node))
    const dom = document.createElement('span')
    return { dom, destroy: draw(dom, chip), ignoreMutation: () => true }
  }

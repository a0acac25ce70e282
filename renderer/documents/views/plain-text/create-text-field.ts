import {
  deleteCharBackwardStrict,
  history,
  historyField,
  insertNewline,
  redo,
  standardKeymap,
  undo,
} from '@codemirror/commands'
import {
  Annotation,
  Compartment,
  EditorSelection,
  EditorState,
  RangeSetBuilder,
  type Extension,
  type Transaction,
} from '@codemirror/state'
import { Decoration, dropCursor, EditorView, keymap, type Command, type ViewUpdate } from '@codemirror/view'
import type { Span } from '#renderer/documents/literal-matches'
import { lastUndo } from '#renderer/markdown'
import { changedLines } from './changed-lines.ts'
import { enterChanges, withLineFeeds, type FieldChange } from './line-ends.ts'
import { LineEndsView } from './line-ends-view.ts'

export type TextField = ReturnType<typeof createTextField>

export type TextFieldSettings = { label: string; wraps: boolean; locked: boolean }

export type TextFieldOptions = TextFieldSettings & {
  parent: HTMLElement
  text: string
  /** One that is opened again under its name, as it was left, can still be undone. */
  identity: string
  onChange: (text: string, isUndone: boolean) => void
  transfer?: {
    /** Gives what is copied or dragged away more than its words. */
    carry: (to: DataTransfer) => void
    /** What is pasted or dropped, as it is to stand here. */
    fit: (text: string, from: DataTransfer | null) => string
  }
}

/** What can be undone in those that were written in last, also after their fields have gone. */
const formerFields = new Map<string, FormerField>()
type FormerField = Pick<EditorState, 'doc' | 'selection'> & { steps: unknown }
const FORMER_LIMIT = 20
const UNDO_STEPS = 1000

/** What the context says, and not the user. */
const isShown = Annotation.define<true>()

/**
 * A field for plain texts of any length, with undo of its own: the browser keeps one list for all of its own fields. It
 * knows only line feeds, and so do all places in it; the text that goes in and out keeps the ends of its lines.
 */
export function createTextField({ parent, text, identity, onChange, transfer, ...given }: TextFieldOptions) {
  const settings = new Compartment()
  /** Places that move along with the words around them. */
  const places = new Set<Span>()
  /** Where the latest change put something, if it did. */
  let filled: Span | undefined
  /** What is being pasted or dropped. */
  let coming: DataTransfer | null = null
  /** The latest change came from elsewhere. What the user types is no part of its step, nor the other way round. */
  let wasShown = false
  /** It is being undone here as it was in another field. */
  let isFollowing = false

  const extensions = [
    history({
      minDepth: UNDO_STEPS,
      joinToEvent: (change, isAdjacent) => isAdjacent && wasShown === Boolean(change.annotation(isShown)),
    }),
    keymap.of(keys),
    settings.of(extensionsFor(given)),
    dropCursor(),
    EditorState.tabSize.of(2),
    ownDirections,
    selectionFromAfar,
    EditorView.updateListener.of(follow),
    EditorView.domEventHandlers({
      paste: ({ clipboardData }) => void (coming = clipboardData),
      drop({ dataTransfer }) {
        coming = dataTransfer
        return Boolean(dataTransfer?.files.length) // what is in a file doesn't become text by an unsteady hand
      },
    }),
    EditorView.clipboardInputFilter.of(pasted => transfer?.fit(pasted, coming) ?? pasted),
  ]
  const view = new LineEndsView({ parent, state: stateOf(text, formerFields.get(identity), extensions) })
  // without a selection there is nothing to copy: the editor would take the whole line
  const copiesNothing = (event: Event) => view.state.selection.main.empty && event.stopPropagation()
  const carry = (to: DataTransfer | null) => to && transfer?.carry(to)
  for (const type of ['copy', 'cut'] as const) {
    view.dom.addEventListener(type, copiesNothing, { capture: true })
    view.dom.addEventListener(type, ({ clipboardData }) => carry(clipboardData))
  }
  view.dom.addEventListener('dragstart', ({ dataTransfer }) => carry(dataTransfer))
  // the dock has answered it by now, and the editor marks the place only of drags that nobody has
  view.dom.addEventListener('dragover', ({ clientX, clientY }) =>
    view.contentDOM.dispatchEvent(new DragEvent('dragover', { clientX, clientY })),
  )

  function follow({ docChanged, changes, transactions, state }: ViewUpdate) {
    if (!docChanged) return
    filled = undefined
    for (const place of places)
      Object.assign(place, { start: changes.mapPos(place.start), end: changes.mapPos(place.end) })
    formerFields.delete(identity)
    formerFields.set(identity, {
      doc: state.doc,
      selection: state.selection,
      steps: state.field(historyField),
    })
    if (formerFields.size > FORMER_LIMIT) formerFields.delete(formerFields.keys().next().value!)
    wasShown = isFollowing || transactions.some(change => change.annotation(isShown))
    if (wasShown) return
    const entered: FieldChange[] = []
    changes.iterChanges((start, end, _from, _to, inserted) =>
      entered.push({ start, end, text: inserted.toString() }),
    )
    text = enterChanges(text, entered)
    const isUndone = transactions.some(change => change.isUserEvent('undo'))
    lastUndo.text = isUndone ? text : undefined
    onChange(text, isUndone)
  }

  /** What others have changed is a step of undo as well, and the caret stays at its words. */
  function show(now: string) {
    if (now === text) return
    text = now
    const before = view.state.doc.toString()
    const after = withLineFeeds(now)
    if (before === after || (now === lastUndo.text && undoTo(after))) return
    const { start, end, entered } = changedLines(before, after)
    const moved = (place: number) =>
      place < end ? Math.min(place, start + entered.length) : place + after.length - before.length
    const { anchor, head } = view.state.selection.main
    view.dispatch({
      changes: { from: start, to: end, insert: entered },
      selection: { anchor: moved(anchor), head: moved(head) },
      annotations: isShown.of(true),
    })
  }

  function undoTo(shown: string) {
    const doc = view.state.toText(shown)
    const steps: Transaction[] = []
    let { state } = view
    const dispatch = (step: Transaction) => {
      steps.push(step)
      state = step.state
    }
    while (!state.doc.eq(doc)) if (!undo({ state, dispatch })) return false
    isFollowing = true
    view.dispatch(steps)
    isFollowing = false
    return true
  }

  const selection = (): Span => ({ start: view.state.selection.main.from, end: view.state.selection.main.to })

  return {
    show,
    selection,
    selectedText: () => view.state.sliceDoc(selection().start, selection().end),
    /** The place of a line and a column that count from 1, or the nearest one. */
    placeOf(lineNumber: number, column: number) {
      const { doc } = view.state
      const line = doc.line(Math.min(Math.max(1, lineNumber), doc.lines))
      return line.from + Math.min(Math.max(0, column - 1), line.length)
    },
    configure: (now: TextFieldSettings) =>
      view.dispatch({ effects: settings.reconfigure(extensionsFor(now)) }),
    /** After its letters have changed their size. */
    measure: () => view.requestMeasure(),
    focus: () => view.focus(),
    /** Brings the stretch to the middle. */
    select({ start, end }: Span) {
      const { length } = view.state.doc
      const range = EditorSelection.range(Math.min(start, length), Math.min(end, length))
      view.focus()
      view.dispatch({ selection: range, effects: EditorView.scrollIntoView(range, { y: 'center' }) })
    },
    /** In one step of undo. */
    replace(spans: readonly Span[], insert: string) {
      if (view.state.readOnly) return
      view.dispatch({
        changes: spans.map(({ start, end }) => ({ from: start, to: end, insert })),
        userEvent: 'input',
      })
    },
    /** For words that come later: the selection, or the place where something was dropped. */
    holdPlace(drop?: DragEvent) {
      const dropped = drop && view.posAtCoords({ x: drop.clientX, y: drop.clientY }, false)
      view.contentDOM.dispatchEvent(new Event('dragend')) // who takes the drop keeps it from the editor, and its mark would stay
      if (drop) view.focus() // the next keys are for this text, such as those that undo
      const place = dropped === undefined ? selection() : { start: dropped, end: dropped }
      places.add(place)
      return place
    },
    /** At a place that was held, which then is behind the words. Says whether the field is still there. */
    insertAt(place: Span, insert: string) {
      if (!view.dom.isConnected) return false
      const { start, end } = place
      const changes = view.state.changes({ from: start, to: end, insert })
      // what comes to one place is one step of undo: the history joins only this kind however long it takes
      const userEvent = filled === place ? 'input.type.compose' : 'input.paste'
      // who is writing elsewhere by now goes on there
      view.dispatch({ changes, selection: view.state.selection.map(changes, 1), userEvent })
      place.start = place.end = start + insert.length
      filled = place
      return true
    },
    destroy: () => view.destroy(),
  }
}

const extensionsFor = ({ label, wraps, locked }: TextFieldSettings) => [
  EditorView.contentAttributes.of({ 'aria-label': label, tabindex: '0' }),
  wraps ? EditorView.lineWrapping : [],
  EditorState.readOnly.of(locked),
]

function stateOf(text: string, former: FormerField | undefined, extensions: Extension) {
  const fresh = EditorState.create({ doc: text, extensions })
  if (!former?.doc.eq(fresh.doc)) return fresh
  const { doc, selection, steps } = former
  return EditorState.create({ doc, selection, extensions: [extensions, historyField.init(() => steps)] })
}

/** The editor's own command would also begin one in a text that can't be written in. */
const beginLine: Command = view => view.state.readOnly || insertNewline(view)

/** As in the fields of a page. */
const keys = [
  { key: 'Mod-z', run: undo, preventDefault: true },
  { key: 'Mod-Shift-z', run: redo, preventDefault: true },
  { key: 'Mod-y', mac: 'Mod-Shift-z', run: redo, preventDefault: true },
  { key: 'Enter', run: beginLine, shift: beginLine },
  { key: 'Backspace', run: deleteCharBackwardStrict, shift: deleteCharBackwardStrict },
  ...standardKeymap,
]

/** Each line is read from its own side. */
const line = Decoration.line({ attributes: { dir: 'auto' } })
const ownDirections = [
  EditorView.perLineTextDirection.of(true),
  EditorView.decorations.of(view => {
    const lines = new RangeSetBuilder<Decoration>()
    for (const { from } of view.viewportLineBlocks) lines.add(from, from, line)
    return lines.finish()
  }),
]

/** The browser shows a selection only where the focus is, and who looks for a word is in the search field. */
const selected = Decoration.mark({ class: 'text-field__selected' })
const selectionFromAfar = EditorView.decorations.of(view => {
  const { from, to, empty } = view.state.selection.main
  return empty || view.hasFocus ? Decoration.none : Decoration.set(selected.range(from, to))
})

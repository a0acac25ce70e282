import { Editor, findParentNode, type ChainedCommands } from '@tiptap/core'
import { setBlockType } from '@tiptap/pm/commands'
import { closeHistory, redoDepth, undoNoScroll } from '@tiptap/pm/history'
import { liftListItem } from '@tiptap/pm/schema-list'
import { EditorState, NodeSelection, Selection, type Transaction } from '@tiptap/pm/state'
import type { Step } from '@tiptap/pm/transform'
import { failure } from '#contracts/errors'
import { documentEditorExtensions, leaveSource, type EditorDocumentContext } from './editor-extensions.ts'
import { carryOrigin, followOrigin } from './follow-origin.ts'
import { readEditorDocument } from './editor-document.ts'
import { pastedToEditorHtml } from './editor-html.ts'
import { copiedText, serializeEditorMarkdown, wordsOfEditor } from './editor-markdown.ts'
import { placeForImages } from './image-place.ts'
import { ENTER, fieldWriters, type TypedAhead } from './keys-ahead.ts'
import { lastUndo } from './last-undo.ts'
import { insertMarkdown, pasteMarkdown } from './paste-markdown.ts'
import { fitPlainText } from './pasted-text.ts'
import { putBackInto } from './put-back.ts'

export type BlockStyle = 'paragraph' | 'h1' | 'h2' | 'h3' | 'ordered' | 'bullet'
export type FormatCommand = keyof typeof commands

export type MarkdownEditorOptions = EditorDocumentContext & {
  /** What the editor is put into. */
  element: HTMLElement
  markdown: string
  /** Earlier texts, oldest first: undo brings them back one by one. */
  replaced?: readonly string[]
  label: string
  editable: boolean
  /** Where the text can't be written as markdown, these are its words, and `again` tries once more, or fails. */
  onChange: (markdown: string, again: (() => string) | undefined, isUndone: boolean) => void
  /** The style of the block that the caret is in. */
  onBlock?: (style: BlockStyle) => void
}

export type MarkdownEditor = ReturnType<typeof createMarkdownEditor>

/** A rich editor that takes and gives markdown. */
export function createMarkdownEditor({
  element,
  markdown,
  replaced = [],
  label,
  editable,
  onChange,
  onBlock,
  ...context
}: MarkdownEditorOptions) {
  let seen = replaced[0] ?? markdown
  let isUndone = false
  const read = (text: string) => readEditorDocument(editor.schema, text)
  const editor: Editor = new Editor({
    element,
    editable,
    extensions: documentEditorExtensions(context),
    editorProps: {
      attributes: {
        class: 'textNodeMarkdown',
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': label,
      },
      ...followOrigin(context.resource.path),
      transformPastedHTML: pastedToEditorHtml,
      clipboardTextSerializer: copiedText,
      handlePaste(view, { clipboardData: data }, slice) {
        view.dispatch(closeHistory(view.state.tr)) // what was typed just before stays a step of its own
        if (editor.isEditable && data && putBack(data)) return true
        leaveSource(view)
        return pasteMarkdown(editor, data, context.resource.path, slice)
      },
    },
    onTransaction: () => onBlock?.(blockStyle(editor)),
    onFocus: endStep,
    onBlur: endStep,
    onUpdate({ transaction }) {
      // the empty line that is added after a table or a list is nobody's edit
      if (transaction.docChanged) tell()
    },
  })
  editor.on('beforeTransaction', ({ nextState }) => {
    isUndone = redoDepth(nextState) > redoDepth(editor.state)
  })
  editor
    .chain()
    .setContent(read(seen), { emitUpdate: false })
    .command(({ tr }) => !!tr.setSelection(Selection.atStart(tr.doc)).setMeta('addToHistory', false))
    .run()
  startInText(editor)
  fieldWriters.set(editor.view.dom, typed => typeOn(editor, typed))
  carryOrigin(editor.view.dom, context.resource.path)
  // after the editor's own listener: what is typed next is a step of its own, too
  editor.view.dom.addEventListener('paste', () => editor.view.dispatch(closeHistory(editor.state.tr)))
  const putBack = putBackInto(editor)
  for (const text of [...replaced, markdown]) {
    endStep()
    show(text)
  }
  endStep()

  /** What is typed next is a step of its own. */
  function endStep() {
    editor.view.dispatch(closeHistory(editor.state.tr))
  }

  function tell() {
    try {
      seen = write()
    } catch {
      return onChange((seen = wordsOfEditor(editor)), () => (seen = write()), isUndone)
    }
    lastUndo.text = isUndone ? seen : undefined
    onChange(seen, undefined, isUndone)
  }
  function write() {
    try {
      return serializeEditorMarkdown(editor)
    } catch (cause) {
      console.error('A text that markdown fails on', cause)
      throw failure('最后编辑的内容无法写成 Markdown，尚未保存')
    }
  }

  /** What is typed in another view of the text is undone here in the same pieces, and apart from what is typed here. */
  function show(changed: string) {
    if (changed === seen || (changed === lastUndo.text && undoTo(changed))) return
    const isTyping = editor.view.hasFocus()
    if (isTyping) endStep()
    editor.commands.setContent(read(changed), { emitUpdate: false })
    startInText(editor)
    if (isTyping) endStep()
    seen = changed
  }
  function undoTo(text: string) {
    let { state } = editor
    let steps = 0
    do {
      if (!undoNoScroll(state, change => (state = state.apply(change)))) return false
      steps++
    } while (serializeEditorMarkdown({ state }) !== text)
    const apply = (change: Transaction) => editor.view.dispatch(change.setMeta('preventUpdate', true))
    while (steps--) undoNoScroll(editor.state, apply)
    seen = text
    return true
  }
  /** Whoever is writing keeps the focus: the keys that follow aren't for what lies around the editor. */
  function setEditable(on: boolean) {
    const { dom } = editor.view
    const isFocused = dom.contains(document.activeElement)
    editor.setEditable(on, false)
    if (!on) dom.tabIndex = -1
    if (isFocused) dom.focus({ preventScroll: true })
  }

  return {
    editor,
    /** For changes that were made elsewhere. What the editor has told itself leaves the caret alone. */
    show,
    command: (name: FormatCommand) => void commands[name](editor.chain().focus(), editor).run(),
    focus() {
      editor.commands.focus('end')
      editor.view.focus() // at once: the command waits for a frame, and keys may come before it
    },
    typeOn: (typed: TypedAhead) => typeOn(editor, typed),
    placeForImages: (drop?: DragEvent) => placeForImages(editor, drop),
    setEditable,
    shows: (text: string) => text === seen,
    /** Opens it again in another place, with all that can be undone in it. */
    reopen(now: Pick<MarkdownEditorOptions, 'element' | 'editable' | 'onBlock'>) {
      onBlock = now.onBlock
      now.element.append(editor.view.dom)
      setEditable(now.editable)
      endStep()
    },
    destroy: () => editor.destroy(),
  }
}

/**
 * Nobody chose a front matter or comment at the top; selected, it would give way to the first key or picture. Nor has
 * anybody anything to undo yet, though the editor may add an empty line.
 */
function startInText({ state, view }: Editor) {
  const start = state.tr.setMeta('addToHistory', false)
  const text = state.selection instanceof NodeSelection && Selection.findFrom(state.doc.resolve(0), 1, true)
  view.dispatch(text ? start.setSelection(text) : start)
}

/** What came before the editor did, as if it were typed and pasted now. */
function typeOn(editor: Editor, typed: TypedAhead) {
  const { view } = editor
  const enter = new KeyboardEvent('keydown', { key: 'Enter' })
  for (const text of typed) {
    const { from, to } = view.state.selection
    const insert = () => view.state.tr.insertText(text)
    if (text === ENTER) view.someProp('handleKeyDown', handle => handle(view, enter))
    else if (text.length > 1) insertMarkdown(editor, fitPlainText(text), text)
    else if (!view.someProp('handleTextInput', handle => handle(view, from, to, text, insert)))
      view.dispatch(insert())
  }
}

type Command = (chain: ChainedCommands, editor: Editor) => ChainedCommands

/** A paragraph or heading stands in no list: the chosen items leave theirs, and those around it. */
const setBlock =
  (name: 'paragraph' | 'heading', attributes = {}): Command =>
  (chain, { state: { doc, selection, schema } }) => {
    // one after another: in a transaction that has changed something, lifting goes wrong
    let state = EditorState.create({ doc, selection })
    const steps: Step[] = []
    const run = (change: ReturnType<typeof liftListItem>) =>
      change(state, transaction => {
        state = state.apply(transaction)
        steps.push(...transaction.steps)
      })
    const item = findParentNode(({ type }) => /Item$/.test(type.name))(selection)?.node.type
    while (item && run(liftListItem(item)));
    if (!steps.length) return chain.setNode(name, attributes)
    run(setBlockType(schema.nodes[name]!, attributes))
    return chain.command(({ tr }) => steps.every(step => tr.step(step)))
  }

const commands = {
  bold: chain => chain.toggleBold(),
  italic: chain => chain.toggleItalic(),
  rule: chain => chain.setHorizontalRule(),
  ordered: chain => chain.toggleOrderedList(),
  bullet: chain => chain.toggleBulletList(),
  paragraph: setBlock('paragraph'),
  h1: setBlock('heading', { level: 1 }),
  h2: setBlock('heading', { level: 2 }),
  h3: setBlock('heading', { level: 3 }),
  heading: chain => chain.toggleHeading({ level: 2 }),
  undo: chain => chain.undo(),
  redo: chain => chain.redo(),
} satisfies Record<string, Command>

function blockStyle(editor: Editor): BlockStyle {
  if (editor.isActive('orderedList')) return 'ordered'
  if (editor.isActive('bulletList')) return 'bullet'
  const level = ([1, 2, 3] as const).find(level => editor.isActive('heading', { level }))
  return level ? `h${level}` : 'paragraph'
}

import {
  Extension,
  getNodeType,
  InputRule,
  Node,
  type AnyExtension,
  type Editor,
  type Mark,
} from '@tiptap/core'
import { FindAndReplace } from '@tiptap/extension-find-and-replace'
import { Highlight } from '@tiptap/extension-highlight'
import { Image } from '@tiptap/extension-image'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { Subscript } from '@tiptap/extension-subscript'
import { Superscript } from '@tiptap/extension-superscript'
import { TableKit } from '@tiptap/extension-table'
import { TextAlign } from '@tiptap/extension-text-align'
import { selectNodeBackward, selectNodeForward } from '@tiptap/pm/commands'
import { Fragment, type Node as EditorNode } from '@tiptap/pm/model'
import { wrapInList } from '@tiptap/pm/schema-list'
import {
  AllSelection,
  Plugin,
  TextSelection,
  type Command,
  type NodeSelection,
  type Selection,
  type Transaction,
} from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { StarterKit } from '@tiptap/starter-kit'
import { copiedWords } from './copied-words.ts'
import { correctedAddresses } from './corrected-addresses.ts'
import { SENTENCE_SIGN } from './east-asian-marks.ts'
import { blockPassage } from './editor-document.ts'
import { SOURCE_ATTRIBUTE } from './editor-markup.ts'
import { firstLine } from './first-line.ts'
import { numbersOf } from './list-numbers.ts'
import { listParts } from './list-parts.ts'
import { loadMarkdownImage, type DocumentFiles } from './markdown-links.ts'
import { typedWith, underscoresInNames } from './typed-marks.ts'

/** Where the document lies, and what reads its pictures. */
export type EditorDocumentContext = { files?: DocumentFiles; resource: { path: string } }

/** As markdown knows it: "take2.mov" and "notes.md" are files, though there may be such places on the web. */
const ADDRESS = /^(?:[a-z][a-z\d+.-]*:|www\.)|@/i
/** Where a sentence goes on right behind it, markdown knows the address by itself. */
const isAddress = (text: string) => ADDRESS.test(text) && !SENTENCE_SIGN.test(text)

/** All that an editor of markdown documents is made of. */
export const documentEditorExtensions = (context: EditorDocumentContext): AnyExtension[] => [
  DocumentKit.configure({ link: { openOnClick: false, linkOnPaste: false, shouldAutoLink: isAddress } }),
  numberedTasks,
  wholeItem(TaskItem).configure({ nested: true }),
  TableKit,
  cellBreak,
  cutCode,
  copiedWords,
  listSpelling,
  listParts,
  blockPassage,
  itemSign,
  enterOver,
  plainWrap,
  projectImage(context),
  typedWith('==')(Highlight),
  underscoresInNames,
  correctedAddresses,
  Superscript,
  Subscript,
  TextAlign.configure({ types: ['heading', 'paragraph'] }),
  FindAndReplace,
  sourceAtom('sourceBlock', 'div'),
  sourceAtom('sourceInline', 'span'),
  sourceBeside,
  firstLine,
]

/** Items may begin with a heading or code, say, and below an empty line with anything. */
const wholeItem = (item: AnyExtension) =>
  (item as Node).extend({ content: '(paragraph | heading | codeBlock | blockquote) block*' })

const numberedTasks = TaskList.extend({
  addAttributes: () => ({
    /** None for tasks with a dash. */
    start: {
      default: null,
      parseHTML: element => (element.matches('ol') ? (element as HTMLOListElement).start : null),
    },
  }),
  parseHTML: () => [{ tag: ':is(ul, ol)[data-type=taskList]', priority: 51 }],
  renderHTML: ({ node: { attrs }, HTMLAttributes }) => [
    attrs.start === null ? 'ul' : 'ol',
    { ...HTMLAttributes, 'data-type': 'taskList' },
    0,
  ],
})

/** How lists are written, and the numbers that aren't the next. */
const listSpelling = Extension.create({
  name: 'listSpelling',
  addGlobalAttributes: () => [
    {
      types: ['bulletList', 'orderedList', 'taskList'],
      attributes: {
        sign: { default: null, rendered: false, parseHTML: element => element.dataset.sign ?? null },
        /** With a blank line between its items. */
        loose: { default: false, rendered: false, parseHTML: element => 'loose' in element.dataset },
      },
    },
    {
      types: ['listItem', 'taskItem'],
      attributes: {
        value: {
          default: null,
          keepOnSplit: false,
          parseHTML: element => (element as HTMLLIElement).value || null,
          renderHTML: ({ value }) => (value === null ? {} : { value }),
        },
      },
    },
  ],
})

/** The item whose first line the caret is in. */
function itemAt({ $from }: Selection) {
  const item = $from.depth > 1 && !$from.index(-1) && /Item$/.test($from.node(-1).type.name)
  return item ? { list: $from.node(-2), index: $from.index(-2) } : undefined
}

/**
 * No list begins in an item's first line: there the sign is one more word, or the item's own, as for who writes
 * "1. One", Enter, "2. Two". A box makes a task of an item with a dash.
 */
const itemSign = Extension.create({
  name: 'itemSign',
  priority: 1000, // before the lists' own rules
  addInputRules: () => [
    new InputRule({
      find: /^\s*(\d+\.|[-+*]|\[[ x]?\])\s$/,
      handler({ state: { selection, tr }, range, match, chain }) {
        const { list, index } = itemAt(selection) ?? {}
        if (!list) return null
        const [typed, sign] = [match[0], match[1]!]
        const { name } = list.type
        const isOwn = name === 'orderedList' ? sign === `${numbersOf(list)[index!]}.` : !sign.endsWith('.')
        // a dash and a star may be the second of three
        if (!isOwn || /^[-*] $/.test(typed)) return void tr.insertText(' ')
        const changes = chain().deleteRange(range)
        if (sign.endsWith(']')) {
          if (name === 'bulletList') changes.toggleList('taskList', 'taskItem')
          changes.updateAttributes('taskItem', { checked: sign === '[x]' })
        }
        changes.run()
      },
    }),
    new InputRule({
      find: /^([-*]) (\S.*)$/u,
      handler({ state: { selection, tr }, range, match: [typed, sign, words] }) {
        const { list } = itemAt(selection) ?? {}
        const mayBeRule = (text: string) => text.split(' ').every(part => !part || part === sign)
        // later, a sign is there to stay; an input method gives several letters at once
        const known = range.to - range.from
        const isNew = known === typed.length || mayBeRule(words!.slice(0, known - 2))
        if (!list || list.type.name === 'orderedList' || mayBeRule(words!) || !isNew) return null
        tr.insertText(words!, range.from, range.to)
      },
    }),
    new InputRule({
      find: /^[-*] \n$/,
      handler({ state: { selection, tr }, range }) {
        if (!itemAt(selection)) return null
        tr.delete(range.from, range.to)
      },
    }),
    new InputRule({
      find: /^([-*])(?: \1)+\n$/,
      handler({ state: { selection, schema, tr } }) {
        const { list, index = 0 } = itemAt(selection) ?? {}
        if (!list || list.child(index).childCount > 1) return null
        const part = (items: readonly EditorNode[]) => (items.length ? [list.copy(Fragment.from(items))] : [])
        const above = part(list.children.slice(0, index))
        const rule = [schema.nodes.horizontalRule!.create(), schema.nodes.paragraph!.create()]
        const start = selection.$from.before(-2)
        tr.replaceWith(start, selection.$from.after(-2), [
          ...above,
          ...rule,
          ...part(list.children.slice(index + 1)),
        ])
        tr.setSelection(TextSelection.create(tr.doc, start + (above[0]?.nodeSize ?? 0) + 2))
      },
    }),
  ],
})

/** With several lines selected, lists would leave Enter to nobody. */
const enterOver = Extension.create({
  name: 'enterOver',
  priority: 1000,
  addKeyboardShortcuts: () => ({
    Enter({ editor: { state, commands } }) {
      const { selection } = state
      const isText = selection instanceof TextSelection && !selection.$from.sameParent(selection.$to)
      if (isText || selection instanceof AllSelection) commands.deleteSelection()
      return false // what is left is split as ever
    },
  }),
})

/** Items may begin with a quote, but none is put around a list to make it fit into an item. */
const plainWrap = Extension.create({
  name: 'plainWrap',
  addCommands: () => ({
    wrapInList:
      (name, attributes) =>
      ({ state, dispatch }) => {
        const list = getNodeType(name, state.schema)
        const first = list.contentMatch.defaultType!.contentMatch
        const { $from, $to } = state.selection
        const range = $from.blockRange($to)
        if (!range) return false // only a comment is selected, say
        const { parent, startIndex, endIndex } = range
        const fits =
          parent.canReplaceWith(startIndex, endIndex, list) &&
          parent.children.slice(startIndex, endIndex).every(({ type }) => first.matchType(type))
        return fits && wrapInList(list, attributes)(state, dispatch)
      },
  }),
})

const changed: Record<string, (extension: AnyExtension) => AnyExtension> = {
  listItem: wholeItem,
  bold: typedWith('**', '__'),
  italic: typedWith('*', '_'),
  strike: typedWith('~~'),
  // code may be bold, or a link
  code: code => typedWith('`')((code as Mark).extend({ excludes: '' })),
  // what is typed behind a link isn't of it
  link: link => (link as Mark).extend({ inclusive: false }),
  hardBreak: lineBreak =>
    (lineBreak as Node).extend({
      addAttributes: () => ({
        /** Written as a plain line feed. */
        soft: {
          default: true,
          parseHTML: element => !element.hasAttribute('data-hard'),
          renderHTML: ({ soft }) => (soft ? {} : { 'data-hard': '' }),
        },
      }),
    }),
}

/** Markdown's tables have one paragraph to a cell, so new lines are breaks there. */
export const isInCell = ({ state: { selection } }: Editor) =>
  selection.$from.depth > 3 && /^table(Cell|Header)$/.test(selection.$from.node(-1).type.name)

const cellBreak = Extension.create({
  name: 'cellBreak',
  priority: 1000,
  addKeyboardShortcuts() {
    return { Enter: () => isInCell(this.editor) && this.editor.commands.setHardBreak() }
  },
})

/** Code that was cut together with what follows it would leave an empty block, and what is typed next would be code. */
const cutCode = Extension.create({
  name: 'cutCode',
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction(transactions, { selection }, { tr, schema, selection: { $from } }) {
        const { parent, pos } = $from
        const isEmptied =
          transactions.some(change => change.getMeta('uiEvent') === 'cut') &&
          parent.type.spec.code &&
          !parent.childCount &&
          !selection.$from.sameParent(selection.$to)
        return isEmptied ? tr.setBlockType(pos, pos, schema.nodes.paragraph!) : null
      },
    }),
  ],
})

const DocumentKit = StarterKit.extend({
  addExtensions() {
    return this.parent!().map(extension => changed[extension.name]?.(extension) ?? extension)
  },
})

const projectImage = ({ files, resource }: EditorDocumentContext) =>
  Image.extend({
    addNodeView:
      () =>
      ({ node: first }) => {
        const dom = document.createElement('img')
        let source: string | undefined
        let release = () => {}
        const update = ({ type, attrs }: typeof first) => {
          if (type !== first.type) return false
          Object.assign(dom, { alt: attrs.alt ?? '', title: attrs.title ?? '' })
          if (attrs.src === source) return true
          release()
          release = loadMarkdownImage(dom, (source = attrs.src) ?? '', resource.path, files)
          return true
        }
        update(first)
        return { dom, update, destroy: () => release() }
      },
  }).configure({ inline: true, allowBase64: true })

/** A footnote, say, isn't gone by one press in the line beside it: that only selects it. */
const sourceBeside = Extension.create({
  name: 'sourceBeside',
  priority: 1000,
  addKeyboardShortcuts() {
    const selectSource = (select: Command) => () => {
      const { state, view } = this.editor
      let change: Transaction | undefined
      select(state, selecting => void (change = selecting), view)
      if ((change?.selection as NodeSelection | undefined)?.node.type.name !== 'sourceBlock') return false
      view.dispatch(change!)
      return true
    }
    return { Backspace: selectSource(selectNodeBackward), Delete: selectSource(selectNodeForward) }
  },
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleKeyDown(view, { key, ctrlKey, altKey, metaKey }) {
          const isLetter = key === 'Process' || [...key].length === 1 // the first is an input method's
          if (isLetter && !metaKey && (!ctrlKey || altKey)) leaveSource(view)
          return false
        },
      },
    }),
  ],
})

/** Nobody who clicks on a front matter and writes means to replace it: the words stand below. */
export function leaveSource(view: EditorView) {
  const { doc, schema, selection, tr } = view.state
  const { node, to } = selection as NodeSelection
  if (node?.type.name !== 'sourceBlock') return
  const below = doc.nodeAt(to)
  if (below?.type.name !== 'paragraph' || below.childCount) tr.insert(to, schema.nodes.paragraph!.create())
  view.dispatch(tr.setSelection(TextSelection.create(tr.doc, to + 1)))
}

/** Shows its source as text, and writes it back as it came. */
const sourceAtom = (name: string, tag: 'div' | 'span') =>
  Node.create({
    name,
    atom: true,
    inline: tag === 'span',
    group: tag === 'span' ? 'inline' : 'block',
    addAttributes: () => ({ source: { default: '', parseHTML: sourceOf, rendered: false } }),
    parseHTML: () => [{ tag: `${tag}[${SOURCE_ATTRIBUTE}]`, priority: 60 }],
    renderHTML: ({ node: { attrs } }) => [
      tag,
      { [SOURCE_ATTRIBUTE]: encodeURIComponent(attrs.source) },
      String(attrs.source),
    ],
    renderText: ({ node }) => node.attrs.source,
  })

function sourceOf(element: HTMLElement) {
  try {
    return decodeURIComponent(element.getAttribute(SOURCE_ATTRIBUTE)!)
  } catch {
    return element.textContent // pasted from elsewhere
  }
}

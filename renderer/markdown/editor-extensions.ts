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
import { Markdown } from '@tiptap/markdown'
import { wrapInList } from '@tiptap/pm/schema-list'
import { StarterKit } from '@tiptap/starter-kit'
import { Marked, type marked } from 'marked'
import { boundedSearch } from './bounded-search.ts'
import { SOURCE_ATTRIBUTE } from './editor-markup.ts'
import { loadMarkdownImage, type DocumentFiles } from './markdown-links.ts'

/** Where the document lies, and what reads its pictures. */
export type EditorDocumentContext = { files?: DocumentFiles; resource: { path: string } }

/** All that an editor of markdown documents is made of. */
export const documentEditorExtensions = (context: EditorDocumentContext): AnyExtension[] => [
  DocumentKit.configure({ link: { openOnClick: false } }),
  // each editor adds its rules to the parser that it is given: a shared one would get slower with every editor
  Markdown.configure({
    marked: new Marked(boundedSearch()) as object as typeof marked,
    markedOptions: { gfm: true },
  }),
  TaskList,
  wholeItem(TaskItem).configure({ nested: true }),
  TableKit,
  cellBreak,
  itemSign,
  plainWrap,
  projectImage(context),
  Highlight,
  Superscript,
  Subscript,
  TextAlign.configure({ types: ['heading', 'paragraph'] }),
  FindAndReplace,
  sourceAtom('sourceBlock', 'div'),
  sourceAtom('sourceInline', 'span'),
]

/** Items may begin with a heading or code, say, and below an empty line with anything: all stands beside their sign. */
const wholeItem = (item: AnyExtension) =>
  (item as Node).extend({
    content: '(paragraph | heading | codeBlock | blockquote) block*',
    renderMarkdown(node, kit, context) {
      const [first, ...others] = node.content!
      const sign = item.config.renderMarkdown!(
        { ...node, content: [{ type: 'text', text: '' }] },
        kit,
        context,
      )
      const isBelow = first!.type === 'paragraph' && !first!.content && others.length > 0
      const blocks = (isBelow ? others : node.content!).map((block, index, { [index - 1]: above }) => {
        const gap = block.type === 'paragraph' && above?.type !== 'heading' ? '\n\n' : '\n'
        return (above ? gap : '') + kit.renderChildren([block])
      })
      return sign + blocks.join('').replace(/\n(?!\n)/g, `\n${' '.repeat(sign.indexOf(' ') + 1)}`)
    },
  })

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
        const { $from } = selection
        if ($from.index(-1) || !/Item$/.test($from.node(-1).type.name)) return null
        const [list, sign] = [$from.node(-2), match[1]!]
        const { name } = list.type
        const number = `${list.attrs.start + $from.index(-2)}.`
        if (name === 'orderedList' ? sign !== number : sign.endsWith('.')) return void tr.insertText(' ')
        const changes = chain().deleteRange(range)
        if (sign.endsWith(']')) {
          if (name === 'bulletList') changes.toggleList('taskList', 'taskItem')
          changes.updateAttributes('taskItem', { checked: sign === '[x]' })
        }
        changes.run()
      },
    }),
  ],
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
        const { parent, startIndex, endIndex } = $from.blockRange($to)!
        const fits =
          parent.canReplaceWith(startIndex, endIndex, list) &&
          parent.children.slice(startIndex, endIndex).every(({ type }) => first.matchType(type))
        return fits && wrapInList(list, attributes)(state, dispatch)
      },
  }),
})

const changed: Record<string, (extension: AnyExtension) => AnyExtension> = {
  listItem: wholeItem,
  // code may be bold, or a link
  code: code => (code as Mark).extend({ excludes: '' }),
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
      renderMarkdown: ({ attrs }) => (attrs?.soft ? '\n' : '  \n'),
    }),
}

/** Markdown's tables have one paragraph to a cell, so new lines are breaks there. */
export const isInCell = (editor: Editor) =>
  editor.isActive('table') && editor.state.selection.$from.depth === 4

const cellBreak = Extension.create({
  name: 'cellBreak',
  priority: 1000,
  addKeyboardShortcuts() {
    return { Enter: () => isInCell(this.editor) && this.editor.commands.setHardBreak() }
  },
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
    renderMarkdown: ({ attrs }) => attrs!.source,
  })

function sourceOf(element: HTMLElement) {
  try {
    return decodeURIComponent(element.getAttribute(SOURCE_ATTRIBUTE)!)
  } catch {
    return element.textContent // pasted from elsewhere
  }
}

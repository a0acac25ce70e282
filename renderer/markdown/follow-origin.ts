import { Fragment, Slice, type Mark, type Node as EditorNode } from '@tiptap/pm/model'
import type { EditorProps } from '@tiptap/pm/view'
import { rebaseMarkdownAddress, rebaseMarkdownPaths } from '#creative-core/markdown/markdown-rebase'
import { readOrigin, writeOrigin } from './document-origin.ts'

/** The files stay where they are: only the text comes to another place. */
const inPlace = { mapPath: (path: string) => path }

/** A text from the clipboard, with links and pictures that lead to the same files as where it was copied. */
export function followedText(text: string, transfer: DataTransfer | null, path: string) {
  const from = readOrigin(transfer)
  return from === undefined ? text : rebaseMarkdownPaths(text, from, path, inPlace)
}

/** What is copied or dragged out of an editor knows its document. */
export function carryOrigin(editor: HTMLElement, path: string) {
  const carry = (transfer: DataTransfer | null) => transfer && writeOrigin(transfer, path)
  // after the editor's own listeners, which clear what is carried
  editor.addEventListener('copy', ({ clipboardData }) => carry(clipboardData))
  editor.addEventListener('cut', ({ clipboardData }) => carry(clipboardData))
  editor.addEventListener('dragstart', ({ dataTransfer }) => carry(dataTransfer))
}

/** For an editor: what is pasted or dropped there still leads to its files. */
export function followOrigin(path: string): EditorProps {
  let from = path
  const notice = (transfer: DataTransfer | null) => void (from = readOrigin(transfer) ?? path)
  return {
    handleDOMEvents: {
      paste: (_view, { clipboardData }) => notice(clipboardData),
      drop: (_view, { dataTransfer }) => notice(dataTransfer),
    },
    transformPasted: slice =>
      from === path
        ? slice
        : new Slice(followedNodes(slice.content, from, path), slice.openStart, slice.openEnd),
  }
}

function followedNodes(content: Fragment, from: string, to: string): Fragment {
  const follow = (address: string | null) => address && rebaseMarkdownAddress(address, from, to)
  function attributesOf({ type, attrs }: EditorNode | Mark) {
    if (type.name === 'link') return { ...attrs, href: follow(attrs.href) }
    if (type.name === 'image') return { ...attrs, src: follow(attrs.src) }
    if ('source' in attrs) return { ...attrs, source: rebaseMarkdownPaths(attrs.source, from, to, inPlace) }
    return attrs
  }
  return Fragment.from(
    content.content.map(node => {
      const marks = node.marks.map(mark => mark.type.create(attributesOf(mark)))
      if (node.isText) return node.mark(marks)
      return node.type.create(attributesOf(node), followedNodes(node.content, from, to), marks)
    }),
  )
}

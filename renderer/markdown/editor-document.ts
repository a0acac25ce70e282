import { Extension } from '@tiptap/core'
import { DOMParser, type Node as EditorNode, type Schema } from '@tiptap/pm/model'
import { apartFrom, gapBelow } from './block-spelling.ts'
import { editorBlocks } from './editor-html.ts'

/** A text that was read. All passages together are the text. */
type File = { passages: Passage[]; byteOrder: string; lineEnd: string }
/** What was written by itself, and what the editor made of it: nothing of blank lines. */
type Passage = { file: File; index: number; type: string; source: string; blocks: readonly EditorNode[] }

/** By the `passage` of their blocks. An undo makes new nodes, but with the same attributes. */
const passages = new WeakMap<symbol, Passage>()
/** What each editor has opened last. */
const opened = new WeakMap<Schema, File>()

const BLOCKS = ['paragraph', 'heading', 'blockquote', 'bulletList', 'orderedList', 'taskList']
export const blockPassage = Extension.create({
  name: 'blockPassage',
  addGlobalAttributes: () => [
    {
      types: [...BLOCKS, 'codeBlock', 'horizontalRule', 'table', 'sourceBlock'],
      attributes: { passage: { default: null, rendered: false, keepOnSplit: false, parseHTML: () => null } },
    },
  ],
})

/** What a block was made of, though it may have been edited since. */
export const sourceOf = ({ attrs }: EditorNode) => passages.get(attrs.passage)?.source ?? ''

/** A document as the editor holds it. */
export function readEditorDocument(schema: Schema, markdown: string) {
  const { file, blocks } = readFile(schema, markdown)
  opened.set(schema, file)
  return schema.topNodeType.createAndFill(null, blocks)!
}

export const readEditorBlocks = (schema: Schema, markdown: string) => readFile(schema, markdown).blocks

function readFile(schema: Schema, markdown: string) {
  const parser = DOMParser.fromSchema(schema)
  const file: File = {
    passages: [],
    byteOrder: markdown.startsWith('\ufeff') ? '\ufeff' : '',
    lineEnd: markdown.includes('\r\n') ? '\r\n' : '\n',
  }
  const blocks = editorBlocks(markdown).flatMap(({ type, source, dom }, index) => {
    const key = Symbol(type)
    const read = type === 'space' ? [] : parser.parse(dom).children
    const blocks = read.map(({ type, attrs, content, marks }) =>
      type.create({ ...attrs, passage: key }, content, marks),
    )
    const passage = { file, index, type, source, blocks }
    file.passages.push(passage)
    passages.set(key, passage)
    return blocks
  })
  const last = file.passages.at(-1)
  // the parser gives another end to a list that ends the text with blanks
  if (last?.type === 'list')
    last.source = last.source.trimEnd() + /\s*$/.exec(markdown)![0].replaceAll('\r', '')
  return { file, blocks }
}

/**
 * Writes a document. What nobody has edited stays as it was written, and so does what an undo has made again; where that
 * is all, it is the file that was read, letter by letter.
 */
export function writeEditorDocument({ type, children }: EditorNode, write: (block: EditorNode) => string) {
  const kept = passagesIn(children)
  const file = opened.get(type.schema)
  const ofFile = (passage?: Passage) => (passage?.file === file ? passage : undefined)
  const pieces: string[] = []
  const endLine = () => pieces.push(pieces.pop()!.replace(/(?<!\n)\n+$/, ''))
  let above: { block: EditorNode; passage?: Passage } | undefined
  for (let at = 0; at < children.length; at++) {
    const block = apartFrom(above?.block, children[at]!)
    const passage = block === children[at] ? kept.get(at) : undefined
    const text = passage?.source ?? write(block)
    if (passage) at += passage.blocks.length - 1
    if (!text) continue
    const areKept = passage && above?.passage
    const gap = areKept || !above ? gapBetween(above?.passage, above ? passage : ofFile(passage)) : undefined
    if (above && gap === undefined) endLine()
    const isHtml = [text, pieces.at(-1)].some(piece => piece?.startsWith('<')) // which ends at a blank line
    pieces.push(gap ?? (!above ? '' : isHtml ? '\n\n' : gapBelow(above.block, block)), text)
    above = { block: passage ? children[at]! : block, passage }
  }
  if (!above) return ''
  const end = gapBetween(ofFile(above.passage), undefined)
  if (end === undefined) endLine()
  pieces.push(end ?? /(?<!\n)\n*$/.exec(file?.passages.at(-1)?.source ?? '')![0])
  const text = pieces.join('')
  return file ? file.byteOrder + text.replaceAll('\n', file.lineEnd) : text
}

/** The blank lines that still part two passages, or stand before the first or behind the last one. */
function gapBetween(above: Passage | undefined, next: Passage | undefined) {
  const file = (above ?? next)?.file
  if (!file || (above && next && (above.file !== next.file || above.index >= next.index))) return undefined
  const between = file.passages.slice(above ? above.index + 1 : 0, next?.index)
  return between.every(({ type }) => type === 'space')
    ? between.map(({ source }) => source).join('')
    : undefined
}

/** The passages that are as they were read, by where they begin. */
function passagesIn(children: readonly EditorNode[]) {
  const found = new Map<number, Passage>()
  for (let at = 0; at < children.length; at++) {
    const passage = passages.get(children[at]!.attrs.passage)
    if (!passage?.blocks.every((read, index) => children[at + index]?.eq(read))) continue
    found.set(at, passage)
    at += passage.blocks.length - 1
  }
  const present = new Set(found.values())
  const isComplete = new Map<File, boolean>()
  const isBare = (from: number, to?: number) =>
    children.slice(from, to).every(block => block.isTextblock && !block.childCount)
  const list = [...found]
  list.forEach(([at, passage], index) => {
    const { file, type, source, blocks } = passage
    // links may be named by their addresses, which stand elsewhere
    if (!isComplete.has(file))
      isComplete.set(
        file,
        file.passages.every(other => other.type !== 'def' || present.has(other)),
      )
    const [above, next] = [list[index - 1], list[index + 1]]
    const isInPlace = () =>
      (!above || found.has(above[0])) &&
      isBare(above ? above[0] + above[1].blocks.length : 0, at) &&
      isBare(at + blocks.length, next?.[0]) &&
      gapBetween(above?.[1], passage) !== undefined &&
      gapBetween(passage, next?.[1]) !== undefined
    // what is indented may belong to a list that is put before it, and code may have no end
    const isOpen = type === 'code' || /^[ \t]/.test(source)
    if (!isComplete.get(file) || (isOpen && !isInPlace())) found.delete(at)
  })
  return found
}

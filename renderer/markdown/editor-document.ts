import { DOMParser, type Node as EditorNode, type Schema } from '@tiptap/pm/model'
import { editorBlocks } from './editor-html.ts'

/** What was written by itself, and what the editor made of it. */
type Passage = {
  source: string
  blocks: readonly EditorNode[]
  /** The addresses that links of the same document name. */
  definitions: readonly EditorNode[]
}

/** An edit makes new nodes of the blocks that it touches, and of no others. */
const passages = new WeakMap<EditorNode, Passage>()

/** A document as the editor holds it. */
export const readEditorDocument = (schema: Schema, markdown: string) =>
  schema.topNodeType.createAndFill(null, readEditorBlocks(schema, markdown))!

export function readEditorBlocks(schema: Schema, markdown: string) {
  const parser = DOMParser.fromSchema(schema)
  const definitions: EditorNode[] = []
  return editorBlocks(markdown).flatMap(({ type, source, dom }) => {
    if (type === 'space') return []
    const blocks = parser.parse(dom).children
    if (type === 'def') definitions.push(...blocks)
    // what is indented may belong to a list that is put before it, and code may have no end
    if (type !== 'code' && !/^[ \t]/.test(source))
      passages.set(blocks[0]!, { source: source.replace(/\n+$/, ''), blocks, definitions })
    return blocks
  })
}

/** The document's blocks, together with how they were written where nobody has edited them since. */
export function* passagesOf({ children }: EditorNode): Generator<{ source?: string; block: EditorNode }> {
  const present = new Set(children)
  const complete = new Map<unknown, boolean>()
  const isComplete = (definitions: readonly EditorNode[]) => {
    if (!complete.has(definitions))
      complete.set(
        definitions,
        definitions.every(node => present.has(node)),
      )
    return complete.get(definitions)!
  }
  for (let at = 0; at < children.length; at++) {
    const block = children[at]!
    const passage = passages.get(block)
    const isAsRead =
      passage?.blocks.every((read, index) => read === children[at + index]) && isComplete(passage.definitions)
    yield { block, source: isAsRead ? passage!.source : undefined }
    if (isAsRead) at += passage!.blocks.length - 1
  }
}

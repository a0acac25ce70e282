import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, type EditorState } from '@tiptap/pm/state'
import { sameJson } from '#contracts/json'
import type { PromptModel } from '#creative-core/prompt-model'
import { documentToModel, modelToDocument, type PromptDocument } from './prompt-document.ts'

/** On a transaction without changes: apply the rules again, for what they depend on has changed. */
export const RULES_CHANGED = 'rulesChanged'

type Rules = { apply: (model: PromptModel) => PromptModel; waiting: () => boolean }

/** Rewrites what was written, in the same undo step. */
export const editorRules = ({ apply, waiting }: Rules) =>
  Extension.create({
    name: 'editorRules',
    addProseMirrorPlugins: () => [
      new Plugin({
        appendTransaction(transactions, _, state) {
          const due = transactions.some(change => change.docChanged || change.getMeta(RULES_CHANGED))
          if (!due || waiting()) return
          const written = modelOf(state.doc)
          const ruled = apply(written)
          // most keys change nothing more, and a document takes longer to build than to compare
          if (!sameJson(written, ruled)) return changeDocument(state, ruled)
        },
      }),
    ],
  })

export const modelOf = (document: Node) => documentToModel(document.toJSON() as PromptDocument)

/** Changes only what differs, so that caret and selection stay where they are; nothing when all is the same. */
export function changeDocument({ doc, schema, tr }: EditorState, model: PromptModel) {
  const next = schema.nodeFromJSON(modelToDocument(model)) as Node
  const start = doc.content.findDiffStart(next.content)
  if (start === null) return
  if (outline(doc) === outline(next)) {
    next.descendants((node, at) => {
      if (node.isAtom && !node.isText && !node.eq(doc.nodeAt(at)!))
        tr.setNodeAttribute(at, 'chip', node.attrs.chip)
    })
    return tr
  }
  const end = doc.content.findDiffEnd(next.content)!
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  return tr.replace(start, end.a + overlap, next.slice(start, end.b + overlap))
}

/** Two documents have the same outline if they differ at most in what their chips say. */
const outline = (document: Node) => document.textBetween(0, document.content.size, '\n', '\ufffc')

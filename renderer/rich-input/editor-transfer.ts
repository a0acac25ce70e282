import { Extension } from '@tiptap/core'
import { Slice } from '@tiptap/pm/model'
import { Plugin, TextSelection, type EditorState, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { parseJson } from '#contracts/json'
import {
  isPromptModel,
  promptModelFromText,
  promptModelToText,
  type PromptModel,
} from '#creative-core/prompt-model'
import { documentToModel, modelToDocument, type DocumentLine } from './prompt-document.ts'

/** Prompts among themselves exchange records; everybody else gets and gives plain text, never markup. */
const OWN_FORMAT = 'application/chat-nodes'

export const editorTransfer = Extension.create({
  name: 'editorTransfer',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDOMEvents: {
          copy: writeSelection,
          cut: (view, event) => {
            if (writeSelection(view, event)) view.dispatch(view.state.tr.deleteSelection().scrollIntoView())
            return true
          },
          paste(view, event) {
            event.preventDefault()
            const model = readTransfer(event.clipboardData)
            if (model) view.dispatch(insertModel(view.state, model))
            return true
          },
          mousedown: pressChip,
          drop(view, event) {
            if (view.dragging) return false // a move within this editor
            event.preventDefault()
            const model = readTransfer(event.dataTransfer)
            const place = view.posAtCoords({ left: event.clientX, top: event.clientY })
            if (!model || !place) return true
            view.dispatch(insertModel(view.state, model, place.pos))
            view.focus()
            return true
          },
        },
      },
      view(view) {
        // after the editor's own listener, which clears what is carried
        const carry = ({ dataTransfer }: DragEvent) => {
          if (!dataTransfer || !view.dragging) return
          dataTransfer.clearData()
          writeTransfer(dataTransfer, sliceModel(view.dragging.slice))
        }
        const { parentElement } = view.dom
        parentElement?.addEventListener('dragstart', carry)
        return { destroy: () => parentElement?.removeEventListener('dragstart', carry) }
      },
    }),
  ],
})

/** Puts lines in place of the selection, or somewhere else, with the caret after them. */
export function insertModel(state: EditorState, model: PromptModel, at?: number): Transaction {
  const { content } = state.schema.nodeFromJSON(modelToDocument(model))
  const { tr } = state
  if (at !== undefined) tr.setSelection(TextSelection.near(state.doc.resolve(at)))
  return tr.replaceSelection(new Slice(content, 1, 1)).scrollIntoView()
}

/** The editor would begin to select text; left to the browser, a press on a chip can become a drag. */
function pressChip(view: EditorView, event: MouseEvent) {
  const chip = (event.target as Element).closest('[draggable=true]')
  const place = view.posAtCoords({ left: event.clientX, top: event.clientY })
  if (!chip || !place || event.button !== 0 || event.shiftKey) return false
  const { doc, selection, tr } = view.state
  const isSelected = selection.from <= place.inside && place.inside < selection.to
  if (!isSelected) view.dispatch(tr.setSelection(TextSelection.near(doc.resolve(place.pos))))
  view.focus()
  return true
}

function writeSelection({ state }: EditorView, event: ClipboardEvent) {
  if (state.selection.empty || !event.clipboardData) return false
  event.preventDefault()
  writeTransfer(event.clipboardData, sliceModel(state.selection.content()))
  return true
}

function writeTransfer(transfer: DataTransfer, model: PromptModel) {
  transfer.setData(OWN_FORMAT, JSON.stringify(model))
  transfer.setData('text/plain', promptModelToText(model))
}

/** A chip that was selected by itself comes without its line. */
function sliceModel({ content }: Slice) {
  const json = content.toJSON() as DocumentLine[]
  const lines = content.firstChild?.isInline ? [{ type: 'paragraph', content: json }] : json
  return documentToModel({ type: 'doc', content: lines as DocumentLine[] })
}

function readTransfer(transfer: DataTransfer | null): PromptModel | undefined {
  const text = transfer?.getData('text/plain')
  const model = parseJson(transfer?.getData(OWN_FORMAT) ?? '')
  if (isPromptModel(model) && model.length) return model
  return text ? promptModelFromText(text) : undefined
}

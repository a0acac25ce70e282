import { readMarkup, writeTag, type PromptTag } from '#creative-core/prompt-markup'
import { arrangeLine, type PromptItem, type PromptModel } from '#creative-core/prompt-model'

/** Something among the letters that is one character to the caret. */
export type Chip = PromptTag | Exclude<PromptItem, { type: 'Write' | 'Custom' }>

/** The editor's document as JSON. */
export type PromptDocument = { type: 'doc'; content: DocumentLine[] }
export type DocumentLine = { type: 'paragraph'; content?: DocumentItem[] }
export type DocumentItem = { type: 'text'; text: string } | { type: 'chip'; attrs: { chip: Chip } }

export const modelToDocument = (model: PromptModel): PromptDocument => ({
  type: 'doc',
  content: (model.length ? model : [[]]).map(line => ({
    type: 'paragraph',
    content: line.flatMap(itemParts).filter(part => part !== '').map(documentItem), // prettier-ignore
  })),
})

function itemParts(item: PromptItem): readonly (string | Chip)[] {
  if (item.type === 'Write') return [item.text]
  return item.type === 'Custom' ? readMarkup(item.html) : [item]
}

const documentItem = (part: string | Chip): DocumentItem =>
  typeof part === 'string' ? { type: 'text', text: part } : { type: 'chip', attrs: { chip: part } }

export const documentToModel = (document: PromptDocument): PromptModel =>
  document.content.map(({ content = [] }) => arrangeLine(content.map(modelItem)))

function modelItem(item: DocumentItem): PromptItem {
  if (item.type === 'text') return { type: 'Write', text: item.text }
  const { chip } = item.attrs
  return 'kind' in chip ? { type: 'Custom', html: writeTag(chip) } : chip
}

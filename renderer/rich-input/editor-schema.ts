import { Node } from '@tiptap/core'
import type { DOMOutputSpec } from '@tiptap/pm/model'
import { tagMarkup } from '#creative-core/prompt-markup'
import { itemText } from '#creative-core/prompt-model'
import type { Chip } from './prompt-document.ts'

/** Lines of text with chips among the letters. No rule reads chips from markup: they only come as records. */
export const editorSchema = [
  Node.create({ name: 'doc', topNode: true, content: 'paragraph+' }),
  Node.create({
    name: 'paragraph',
    content: 'inline*',
    whitespace: 'pre',
    parseHTML: () => [{ tag: 'p' }],
    renderHTML: () => ['p', 0],
  }),
  Node.create({ name: 'text', group: 'inline' }),
  Node.create({
    name: 'chip',
    group: 'inline',
    inline: true,
    atom: true,
    selectable: false, // the caret passes it like a letter
    draggable: true,
    addAttributes: () => ({ chip: { rendered: false } }),
    renderHTML: ({ node }) => drawChip(node.attrs.chip as Chip),
  }),
]

const drawChip = (chip: Chip): DOMOutputSpec =>
  'kind' in chip
    ? (tagMarkup(chip) as DOMOutputSpec)
    : [
        'span',
        { class: 'promptChip', 'data-chip': chip.type, ...('id' in chip && { 'data-id': chip.id }) },
        itemText(chip),
      ]

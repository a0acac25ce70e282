import { Extension } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'
import { Plugin, TextSelection, type Selection } from '@tiptap/pm/state'
import { lineAround } from './editor-markdown.ts'

/**
 * Words bring neither the heading nor the list along that they were copied from: part of a line never does, and a whole
 * one only where no other words are.
 */
export const copiedWords = Extension.create({
  name: 'copiedWords',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        transformCopied: (slice, { state: { selection } }) =>
          selection instanceof TextSelection && !selection.$from.parent.type.spec.code && isPart(selection)
            ? asWords(slice)
            : slice,
        transformPasted: (slice, { state: { selection } }) => (isPart(selection) ? asWords(slice) : slice),
      },
    }),
  ],
})

/** Whether words stand beside it in its lines. */
const isPart = ({ $from, $to }: Selection) =>
  $from.parentOffset > 0 || $to.parentOffset < $to.parent.content.size

function asWords(slice: Slice) {
  const line = lineAround(slice.content, Math.min(slice.openStart, slice.openEnd))
  if (!line || line.textContent.includes('\n')) return slice
  return new Slice(Fragment.from(line.type.schema.nodes.paragraph!.create(null, line.content)), 1, 1)
}

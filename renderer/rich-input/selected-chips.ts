import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

/** Marks the chips in a selection, which browsers show on letters only. */
export const selectedChips = Extension.create({
  name: 'selectedChips',
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        decorations({ doc, selection: { from, to } }) {
          const marks: Decoration[] = []
          doc.nodesBetween(from, to, (node, at) => {
            if (node.type.name === 'chip' && from <= at && at < to)
              marks.push(Decoration.node(at, at + 1, { class: 'isSelected' }))
          })
          return DecorationSet.create(doc, marks)
        },
      },
    }),
  ],
})

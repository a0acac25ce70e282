import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

type Labels = { label: () => string; placeholder: () => string }

/** What the field is called, and what stands in it while it is empty; read again at each change. */
export const editorLabels = ({ label, placeholder }: Labels) =>
  Extension.create({
    name: 'editorLabels',
    addProseMirrorPlugins: () => [
      new Plugin({
        props: {
          attributes: ({ doc }) => ({
            'aria-multiline': 'true',
            'aria-label': label(),
            'aria-placeholder': placeholder(),
            class: doc.childCount === 1 && !doc.firstChild!.childCount ? 'richInput isEmpty' : 'richInput',
          }),
        },
      }),
    ],
  })

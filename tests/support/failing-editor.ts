import type { Editor } from '@tiptap/core'
import type { Page } from 'puppeteer-core'

/** The editor that has the focus can't write what is edited in it, until the function that this gives is called. */
export const failEditor = (page: Page) =>
  page.evaluateHandle(() => {
    const { state, schema } = (document.activeElement as Element & { editor: Editor }).editor
    const nodes = Object.getPrototypeOf(state.doc) as typeof state.doc
    const { toJSON } = nodes
    nodes.toJSON = function () {
      if (this.type.schema === schema) throw new TypeError('No such block')
      return toJSON.call(this)
    }
    return () => void (nodes.toJSON = toJSON)
  })

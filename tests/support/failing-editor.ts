import type { Editor } from '@tiptap/core'
import type { Page } from 'puppeteer-core'

/** The editor that has the focus can't write what is edited in it, until the function that this gives is called. */
export const failEditor = (page: Page) =>
  page.evaluateHandle(() => {
    const { state } = (document.activeElement as Element & { editor: Editor }).editor
    const { set } = WeakMap.prototype
    // it keeps the markdown that it has written for each block
    WeakMap.prototype.set = function (key, value) {
      if (key instanceof state.doc.constructor && typeof value === 'string')
        throw new TypeError('No such block')
      return set.call(this, key, value) as typeof this
    }
    return () => void (WeakMap.prototype.set = set)
  })

import type { Page } from 'puppeteer-core'

/** No file is written until the function that it gives is called. */
export const holdWrites = (page: Page) =>
  page.evaluateHandle(() => {
    const send = window.fetch
    const begun = Promise.withResolvers<void>()
    window.fetch = async (address, init) => {
      if (init?.method && init.method !== 'GET') await begun.promise
      return send(address, init)
    }
    return () => (begun.resolve(), void (window.fetch = send))
  })

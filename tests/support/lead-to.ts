import type { Page } from 'puppeteer-core'

/** Lets the page go elsewhere by itself. It answers before: on a busy machine, one that goes at once may not. */
export const leadTo = (page: Page, address: string) =>
  Promise.all([
    page.waitForNavigation(),
    page.evaluate(to => void setTimeout(() => location.assign(to)), address),
  ])

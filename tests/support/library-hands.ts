import type { Page } from 'puppeteer-core'
import { control, pressControl } from '#tests/support/control'

/** Presses and reads what the libraries show, by the names that a screen reader would say. */
export function libraryHands(page: Page) {
  const named = (role: string, name: string, within = '') => control(page, name, role, within)
  return {
    named,
    async press(...names: string[]) {
      for (const name of names) await pressControl(page, name)
    },
    async pick(...items: string[]) {
      for (const item of items) await named('menuitem', item).click()
    },
    /** Over the selected text of the field that has the focus. */
    async enter(text: string) {
      await page.waitForFunction(() => document.activeElement instanceof HTMLInputElement)
      await page.evaluate(() => (document.activeElement as HTMLInputElement).select())
      await page.keyboard.type(text)
      await page.keyboard.press('Enter')
    },
    says: (words: string) => page.waitForSelector(`::-p-text(${JSON.stringify(words)})`),
    gone: (selector: string) => page.waitForSelector(selector, { hidden: true }),
    texts: (selector: string) => page.$$eval(selector, all => all.map(one => one.textContent.trim())),
    count: async (selector: string) => page.$$eval(selector, all => all.length),
  }
}

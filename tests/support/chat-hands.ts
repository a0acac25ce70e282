import type { KeyInput, Page } from 'puppeteer-core'
import { pressControl } from '#tests/support/control'
import { pressKeys } from '#tests/support/press-keys'

const CHAT = '.agentConversation:not([inert])'

/** Hands and eyes for the agent's chat, in English. */
export function chatHands(page: Page) {
  const press = (name: string, role?: string) => pressControl(page, name, role)

  /** The words of each element, as one line. */
  const texts = (selector: string) =>
    page.$$eval(selector, all => all.map(each => (each as HTMLElement).innerText.replace(/\s+/g, ' ').trim()))

  const keys = (...together: KeyInput[]) => pressKeys(page, ...together)

  async function write(...lines: string[]) {
    await (await page.waitForSelector(`${CHAT} .richInput[contenteditable=true]`))!.focus()
    for (const [index, line] of lines.entries()) {
      if (index) await keys('Shift', 'Enter')
      await page.keyboard.sendCharacter(line)
    }
  }

  return {
    press,
    texts,
    keys,
    write,
    async open() {
      await page.locator('.agent-button__round').click()
      await page.waitForSelector(`${CHAT} .richInput:focus`)
      await page.waitForSelector('.model-chooser .model-logo')
    },
    async send(...lines: string[]) {
      await write(...lines)
      await keys('Enter')
    },
    /** Once the agent has nothing more to do. */
    idle: () => page.waitForSelector(`${CHAT}:not(:has([data-action=stop]))`),
    rows: () => texts(`${CHAT} .transcript-row`),
    input: async () => (await texts(`${CHAT} .richInput`))[0],
    waiting: () => texts('.pending-panel li'),
    /** Chooses from the menu of a row, or of a waiting message. */
    async choose(holder: string, entry: string) {
      await page.locator(holder).hover()
      await page.locator(`${holder} [aria-haspopup=menu]`).click()
      await press(entry, 'menuitem')
    },
  }
}

export { call } from '#tools/local-cloud/text/director'

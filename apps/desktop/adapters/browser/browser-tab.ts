import type { CDPSession, KeyInput, MouseButton, Page } from 'puppeteer-core'
import { failure } from '#contracts/errors'
import { webAddress } from '#contracts/web-address'

const ERROR_PAGE = 'chrome-error://chromewebdata/'

export const UNTIL_CONTENT = { waitUntil: 'domcontentloaded' } as const

export const isAllowedAddress = (url: string) => url === 'about:blank' || !!webAddress(url)

export function assertAllowedAddress(url: string) {
  if (!isAllowedAddress(url)) throw failure('浏览器仅允许 HTTP/HTTPS 网页和空白页')
}

/** One page of a session. Its two versions tell input that was meant for an older picture of it. */
export class BrowserTab {
  readonly id: string = crypto.randomUUID()
  readonly page: Page
  navigationVersion = 0
  inputVersion = 0
  /** What the user holds down. */
  readonly keys = new Set<KeyInput>()
  readonly buttons = new Set<MouseButton>()

  constructor(page: Page) {
    this.page = page
  }

  get isOpen() {
    return !this.page.isClosed()
  }

  /** Shows an allowed address, or the browser's word that one couldn't be loaded. */
  get isInBounds() {
    return isAllowedAddress(this.page.url()) || this.page.url() === ERROR_PAGE
  }

  /** The only way to an address: the browser itself would open local files too. */
  async goTo(url: string) {
    assertAllowedAddress(url)
    await this.page.goto(url, UNTIL_CONTENT)
  }

  /** Empty while the page is between two documents. */
  title() {
    return this.page.title().catch(() => '')
  }

  /** Where the tab is, and where it can go; null while it changes documents or closes. */
  async place() {
    const title = await this.title()
    const history = await this.ask(protocol => protocol.send('Page.getNavigationHistory')).catch(() => null)
    if (!history) return null
    const { entries, currentIndex } = history
    return {
      url: this.page.url() === ERROR_PAGE ? (entries[currentIndex]?.url ?? '') : this.page.url(),
      title: title.slice(0, 1000),
      canGoBack: currentIndex > 0,
      canGoForward: currentIndex < entries.length - 1,
    }
  }

  async ask<Answer>(question: (protocol: CDPSession) => Promise<Answer>) {
    const protocol = await this.page.createCDPSession()
    try {
      return await question(protocol)
    } finally {
      await protocol.detach().catch(() => {}) // gone with its page
    }
  }

  /** Lets go of what the user holds. A page that has gone holds nothing, so failures don't count. */
  async release() {
    const keys = [...this.keys]
    const pressed = this.buttons.size > 0
    this.keys.clear()
    this.buttons.clear()
    for (const key of keys) await this.page.keyboard.up(key).catch(() => {})
    if (pressed) await this.page.mouse.reset().catch(() => {})
  }

  /** Releases all keys and buttons, and input that still waits is stale from now on. */
  takeOver() {
    this.inputVersion++
    return this.release()
  }

  /** A page that can't be closed is closed already. */
  close() {
    return this.page.close().catch(() => {})
  }
}

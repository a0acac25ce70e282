import type { Dialog, Frame, HTTPRequest, Page } from 'puppeteer-core'
import { failure } from '#contracts/errors'
import { createQueue } from '#contracts/in-turn'
import type { BrowserSessionState } from './browser-protocol.ts'
import { assertAllowedAddress, BrowserTab, isAllowedAddress } from './browser-tab.ts'
import { type LaunchedBrowser, VIEWPORT } from './launch-browser.ts'
import { LiveView } from './live-view.ts'
import { PageSnapshot } from './page-snapshot.ts'

type SessionOptions = {
  directory: string
  owner: string
  visible: boolean
  /** The session takes no more work; `ended` settles when its browser has gone too. */
  onClose(ended: Promise<void>): void
}

/** One browser with its tabs. The agent's actions and the user's input take turns in its queue. */
export class BrowserSession {
  readonly id: string = crypto.randomUUID()
  readonly directory: string
  readonly owner: string
  /** In the order in which they were opened. */
  readonly tabs = new Map<string, BrowserTab>()
  readonly snapshot = new PageSnapshot()
  readonly view = new LiveView({
    state: () => this.state,
    currentTab: () => this.currentTab,
    onUnwatched: () => this.tabs.forEach(tab => this.releaseLater(tab)),
  })
  readonly enqueue = createQueue()
  #launched: LaunchedBrowser
  #onClose: SessionOptions['onClose']
  #state: BrowserSessionState
  #registered = new WeakMap<Page, Promise<BrowserTab>>()
  #closing?: Promise<void>

  constructor(launched: LaunchedBrowser, { directory, owner, visible, onClose }: SessionOptions) {
    this.directory = directory
    this.owner = owner
    this.#launched = launched
    this.#onClose = onClose
    this.#state = {
      browserSessionId: this.id,
      visible,
      tabId: '',
      url: 'about:blank',
      title: '',
      canGoBack: false,
      canGoForward: false,
      status: 'running',
    }
    launched.browser.once('disconnected', () => void this.close())
    launched.context.on('targetcreated', target => {
      if (target.type() === 'page') unheard(target.page().then(page => page && this.#register(page)))
    })
  }

  get state() {
    return { ...this.#state }
  }

  get closed() {
    return this.#state.status === 'closed'
  }

  get currentTab() {
    const tab = this.tabs.get(this.#state.tabId)
    return !this.closed && tab?.isOpen ? tab : undefined
  }

  async openTab() {
    const tab = await this.#register(await this.#launched.context.newPage())
    await this.select(tab)
    return tab
  }

  async select(tab: BrowserTab) {
    if (this.closed || !tab.isOpen) throw failure('浏览器标签页已关闭')
    if (!this.#isCurrent(tab)) {
      await this.currentTab?.takeOver()
      this.snapshot.drop()
      this.view.latestFrame = null
      this.#state.tabId = tab.id
    }
    await tab.page.bringToFront()
    await this.refresh()
    await this.view.follow()
  }

  /** After a tab has closed: another takes its place, and the last one takes the session with it. */
  async replaceClosedTab() {
    if (this.closed || this.currentTab) return
    const next = this.tabs.values().find(tab => tab.isOpen)
    await (next ? this.select(next) : this.close())
  }

  /** Reads where the current tab is, and tells those who watch. */
  async refresh() {
    const tab = this.currentTab
    const version = tab?.navigationVersion
    const place = await tab?.place()
    if (!place || tab !== this.currentTab || version !== tab?.navigationVersion) return
    assertAllowedAddress(place.url)
    Object.assign(this.#state, place)
    this.view.send({ type: 'state', session: this.state })
  }

  refreshLater() {
    unheard(this.refresh())
  }

  releaseLater(tab: BrowserTab) {
    tab.inputVersion++
    void this.enqueue(() => tab.release())
  }

  close() {
    if (this.closed) return this.#closing
    this.#state.status = 'closed'
    this.snapshot.drop()
    this.#closing = this.#launched.close().then(async () => {
      await this.view.follow()
      this.tabs.clear()
    })
    this.#onClose(this.#closing)
    this.view.end()
    return this.#closing
  }

  #isCurrent(tab: BrowserTab) {
    return tab.id === this.#state.tabId
  }

  /** A page is announced in several ways, and becomes one tab. */
  #register(page: Page) {
    const tab = this.#registered.get(page) ?? this.#addTab(new BrowserTab(page))
    this.#registered.set(page, tab)
    return tab
  }

  async #addTab(tab: BrowserTab) {
    const { page } = tab
    try {
      if (this.closed) throw failure('浏览器会话已关闭')
      if (!tab.isOpen) throw failure('浏览器标签页已关闭')
      if (!tab.isInBounds) assertAllowedAddress(page.url())
      this.tabs.set(tab.id, tab)
      page.setDefaultTimeout(15_000)
      page.setDefaultNavigationTimeout(20_000)
      page
        .on('close', () => this.#tabClosed(tab))
        .on('request', request => this.#guardRequest(tab, request))
        .on('framenavigated', frame => this.#navigated(tab, frame))
        .on('domcontentloaded', () => this.#isCurrent(tab) && this.refreshLater())
        .on('popup', popup => popup && this.#followPopup(tab, popup))
      if (!this.#state.visible) page.on('dialog', dismissDialog)
      await page.setRequestInterception(true)
      await page.setUserAgent(this.#launched.identity)
      await page.setViewport(VIEWPORT)
      // a page that a popup has just covered would stop drawing, and a click in it would wait in vain
      await page.emulateFocusedPage(true)
      return tab
    } catch (error) {
      this.tabs.delete(tab.id)
      await tab.close()
      throw error
    }
  }

  #tabClosed(tab: BrowserTab) {
    this.tabs.delete(tab.id)
    if (this.#isCurrent(tab)) unheard(this.enqueue(() => this.replaceClosedTab()))
  }

  #guardRequest(tab: BrowserTab, request: HTTPRequest) {
    const leaves = request.isNavigationRequest() && request.frame() === tab.page.mainFrame()
    if (!leaves || isAllowedAddress(request.url())) return unheard(request.continue())
    this.view.send({ type: 'error', message: '已阻止浏览器打开非 HTTP/HTTPS 地址' })
    unheard(request.abort('blockedbyclient').finally(() => tab.close()))
  }

  #navigated(tab: BrowserTab, frame: Frame) {
    if (this.#isCurrent(tab)) this.snapshot.drop()
    if (frame !== tab.page.mainFrame()) return
    tab.navigationVersion++
    this.releaseLater(tab)
    if (!tab.isInBounds) {
      this.view.send({ type: 'error', message: '已关闭跳转到非 HTTP/HTTPS 地址的标签页' })
      void tab.close()
    } else if (this.#isCurrent(tab)) this.refreshLater()
  }

  #followPopup(opener: BrowserTab, popup: Page) {
    if (!this.#isCurrent(opener)) return
    unheard(
      this.enqueue(async () => {
        const tab = await this.#register(popup)
        if (this.#isCurrent(opener)) await this.select(tab)
      }),
    )
  }
}

/** Without a window nobody could answer, and the page would stand still. It may be left, and gets no consent. */
const dismissDialog = (dialog: Dialog) =>
  unheard(dialog.type() === 'beforeunload' ? dialog.accept() : dialog.dismiss())

/** For what follows a page's own doings: it fails when the page has gone meanwhile, and nobody waits for it. */
const unheard = (work: Promise<unknown>) => void work.catch(() => {})

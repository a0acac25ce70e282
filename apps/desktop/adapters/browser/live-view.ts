import type { CDPSession, Protocol } from 'puppeteer-core'
import { createQueue } from '#contracts/in-turn'
import type { BrowserEvent, BrowserFrame, BrowserSessionState } from './browser-protocol.ts'
import type { BrowserTab } from './browser-tab.ts'
import { VIEWPORT } from './launch-browser.ts'

export type BrowserListener = (event: BrowserEvent) => void

type Watched = {
  state(): BrowserSessionState
  /** None when the session has closed. */
  currentTab(): BrowserTab | undefined
  onUnwatched(): void
}

/** `frame` waits to be delivered; a newer one takes its place. */
type Subscriber = { listener: BrowserListener; frame?: BrowserFrame }

/** Tells those who watch a session what happens in it. Its screen is filmed only while somebody does. */
export class LiveView {
  latestFrame: BrowserFrame | null = null
  #session: Watched
  #subscribers = new Set<Subscriber>()
  #screencast: { tab: BrowserTab; protocol: CDPSession } | null = null
  #inTurn = createQueue()

  constructor(session: Watched) {
    this.#session = session
  }

  subscribe(listener: BrowserListener) {
    const subscriber = { listener }
    this.#subscribers.add(subscriber)
    this.#deliver(subscriber, { type: 'state', session: this.#session.state() })
    if (this.latestFrame) this.#offer(subscriber, this.latestFrame)
    void this.follow()
    return () => this.#remove(subscriber)
  }

  send(event: Exclude<BrowserEvent, BrowserFrame>) {
    for (const subscriber of this.#subscribers) this.#deliver(subscriber, event)
  }

  /** Brings the screencast to the tab that should be filmed now, if any. */
  follow() {
    return this.#inTurn(async () => {
      const tab = this.#wantedTab()
      if (this.#screencast?.tab === tab) return
      await this.#stop()
      try {
        if (tab) await this.#start(tab)
      } catch (error) {
        await this.#stop()
        this.send({ type: 'error', message: (error as Error).message || '浏览器画面连接失败' })
      }
    })
  }

  /** The session's last words. */
  end() {
    const session = this.#session.state()
    this.send({ type: 'state', session })
    this.send({ type: 'closed', sessionId: session.browserSessionId })
    this.#subscribers.clear()
  }

  #wantedTab() {
    return this.#subscribers.size ? this.#session.currentTab() : undefined
  }

  async #start(tab: BrowserTab) {
    const protocol = await tab.page.createCDPSession()
    this.#screencast = { tab, protocol }
    if (this.#wantedTab() !== tab) return this.#stop()
    protocol.on('Page.screencastFrame', frame => {
      // the browser sends the next only after this; a screencast that has ended needs none
      protocol.send('Page.screencastFrameAck', { sessionId: frame.sessionId }).catch(() => {})
      if (this.#screencast?.protocol === protocol && this.#wantedTab() === tab && tab.isInBounds)
        this.#show(tab, frame)
    })
    const size = { maxWidth: VIEWPORT.width, maxHeight: VIEWPORT.height }
    await protocol.send('Page.startScreencast', { format: 'jpeg', quality: 65, everyNthFrame: 1, ...size })
  }

  async #stop() {
    const protocol = this.#screencast?.protocol
    this.#screencast = this.latestFrame = null
    // both fail when the page has gone, and the screencast with it
    await protocol?.send('Page.stopScreencast').catch(() => {})
    await protocol?.detach().catch(() => {})
  }

  #show(tab: BrowserTab, { data, metadata }: Protocol.Page.ScreencastFrameEvent) {
    this.latestFrame = {
      type: 'frame',
      sessionId: this.#session.state().browserSessionId,
      tabId: tab.id,
      data,
      mimeType: 'image/jpeg',
      width: Math.round(metadata.deviceWidth),
      height: Math.round(metadata.deviceHeight),
    }
    for (const subscriber of this.#subscribers) this.#offer(subscriber, this.latestFrame)
  }

  #offer(subscriber: Subscriber, frame: BrowserFrame) {
    const scheduled = subscriber.frame
    subscriber.frame = frame
    if (scheduled) return
    queueMicrotask(() => {
      const newest = subscriber.frame!
      subscriber.frame = undefined
      if (this.#subscribers.has(subscriber) && newest.tabId === this.#session.currentTab()?.id)
        this.#deliver(subscriber, newest)
    })
  }

  #deliver(subscriber: Subscriber, event: BrowserEvent) {
    try {
      subscriber.listener(event)
    } catch {
      this.#remove(subscriber) // its viewer has gone
    }
  }

  #remove(subscriber: Subscriber) {
    if (!this.#subscribers.delete(subscriber) || this.#subscribers.size) return
    this.#session.onUnwatched()
    void this.follow()
  }
}

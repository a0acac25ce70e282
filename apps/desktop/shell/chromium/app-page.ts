import { EventEmitter } from 'node:events'
import type { CDPSession } from 'puppeteer-core'
import type { MenuItem, PageEvents, ShellPage, WindowOptions } from '#shell/shell'
import { connectBridge } from './bridge.ts'
import { watchPulse } from './pulse.ts'

export type AppPage = ShellPage & {
  /** Tells the listeners that the page is no more. */
  end(): void
  /** Gives the document another title, which is no news to the listeners. */
  setTitle(title: string): void
}

type PageHooks = {
  /** The user closes the window. */
  onCloseRequest(): void
  onFocus(): void
  onResize(): void
  onShortcut(accelerator: string): void
  onMenuChoice(item: MenuItem): void
}

/** The page of one window, as the app sees it. */
export async function createAppPage(
  session: CDPSession,
  { bridge: script, onLeave, origin }: WindowOptions,
  hooks: PageHooks,
): Promise<AppPage> {
  const events = new EventEmitter<PageEvents>()
  const { frame } = (await session.send('Page.getFrameTree')).frameTree
  let url = frame.url
  let menu: MenuItem[] = []
  let ownTitle = ''
  let failure: string | null = null
  /** The app itself shows another document, so the page isn't asked whether it may go. */
  let leaving = false

  const bridge = await connectBridge(session, frame.id, script, {
    leave: target => onLeave?.({ url: target, kind: 'window' }),
    focus: hooks.onFocus,
    resize: hooks.onResize,
    title: title => title !== ownTitle && events.emit('titleChanged', title),
    shortcut: hooks.onShortcut,
    contextMenu: target => events.emit('contextMenu', target),
    menuChoice: index => menu[index] && hooks.onMenuChoice(menu[index]),
  })

  session.on('Page.frameNavigated', ({ frame: next }) => {
    if (next.parentId) return
    url = next.url + (next.urlFragment ?? '')
    leaving = false
    page.crashed = false
    failure = next.unreachableUrl ? `${next.unreachableUrl} can't be reached.` : null
    if (!failure) events.emit('committed')
    // without a touch of the user's, the browser closes a page unasked
    void session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})
  })
  session.on('Page.navigatedWithinDocument', change => {
    if (change.frameId === frame.id) url = change.url
  })
  // what the page's own scripts could not hold back; the window itself is closed as one that nobody wanted
  session.on('Page.windowOpen', ({ url: target }) => {
    if (!target.startsWith('about:blank')) onLeave?.({ url: target, kind: 'window' })
  })
  session.on('Page.loadEventFired', () => {
    if (failure) events.emit('loadFailed', failure)
    else events.emit('loaded')
  })
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return
    void session.send('Page.handleJavaScriptDialog', { accept: leaving }).catch(() => {})
    if (!leaving) hooks.onCloseRequest()
  })
  session.on('Inspector.targetCrashed', () => {
    page.crashed = true
    events.emit('gone', 'crashed')
  })
  session.on('Fetch.requestPaused', ({ requestId, request, frameId }) => {
    const foreign = frameId === frame.id && new URL(request.url).origin !== origin
    const verdict = foreign
      ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : session.send('Fetch.continueRequest', { requestId })
    verdict.catch(() => {}) // the page has given the request up
    if (foreign) onLeave?.({ url: request.url, kind: 'navigation' })
  })
  await Promise.all([
    session.send('Page.enable'),
    // only documents: other requests would be copied here with their bodies
    session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
  ])
  watchPulse(session, change => events.emit(change))

  const page: AppPage = {
    crashed: false,
    url: () => url,
    on(event, listener) {
      events.on(event, listener as never)
      return () => void events.off(event, listener as never)
    },
    async load(target) {
      const { promise: loaded, resolve, reject } = Promise.withResolvers<void>()
      const fail = (reason: string) => reject(new Error(reason))
      const off = [
        page.on('committed', () => void off.push(page.on('loaded', resolve))),
        page.on('loadFailed', fail),
        page.on('gone', () => fail('The page crashed.')),
        page.on('destroyed', () => fail('The window was closed.')),
      ]
      leaving = true
      const navigated = session.send('Page.navigate', { url: target }).then(({ errorText }) => {
        if (errorText) fail(errorText)
        return loaded
      })
      await Promise.race([loaded, navigated]).finally(() => {
        leaving = false // the page stays after a failure, and is asked again
        off.forEach(stop => stop())
      })
      await session.send('Page.resetNavigationHistory')
    },
    reload() {
      leaving = true
      session.send('Page.reload').catch(() => {}) // the listeners of `gone` and `destroyed` know
    },
    async capture() {
      const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
      return Buffer.from(data, 'base64')
    },
    send(channel, ...args) {
      if (page.crashed) throw new Error('The page crashed.')
      bridge.tell({ channel, args })
    },
    handle: bridge.handle,
    popupMenu(items, at) {
      menu = items
      bridge.tell({ menu: items.map(item => item.label), ...at })
    },
    end: () => events.emit('destroyed'),
    setTitle(title) {
      ownTitle = title
      const expression = `document.title = ${JSON.stringify(title)}`
      session.send('Runtime.evaluate', { expression }).catch(() => {}) // it left with its title
    },
  }
  return page
}

/*
 * Wraps the web contents of one window as the page the app works with. Engine events pass through
 * a table that renames them and trims their arguments, and `on` drops those that are no news.
 * `load` uses the same events when a navigation is replaced midway. Questions from the preload
 * script arrive on the `ASK` channel and are answered with a `Reply`, whether they succeed or
 * fail.
 */
import type { EventEmitter } from 'node:events'
import type * as Electron from 'electron'
import { messageOf } from '#contracts/errors'
import type { PageEvents, ShellPage } from '#shell/shell'
import { senderOf } from './page-rules.ts'
import { ASK, type Reply } from './preload.ts'

type EngineEvent<Args extends unknown[]> = {
  name: string
  /** What the listener hears of the engine's words; null is no news. */
  tell(...given: never[]): Args | null
}

const plain = (name: string): EngineEvent<[]> => ({ name, tell: () => [] })
/** A navigation that the page itself replaced or gave up. */
const ABORTED = -3

/**
 * The mapped type ties each entry's arguments to what `PageEvents` promises its listeners.
 */
const engineEvents: { [Name in keyof PageEvents]: EngineEvent<PageEvents[Name]> } = {
  committed: plain('did-navigate'),
  loaded: plain('did-finish-load'),
  loadFailed: {
    name: 'did-fail-load',
    // Failures in subframes and aborted loads are no news. So `nextLoad` keeps waiting through
    // repeated reloads, while code -102 in the main frame is reported with its reason.
    tell: (_event, code: number, reason: string, _url: string, mainFrame: boolean) =>
      mainFrame && code !== ABORTED ? [reason] : null,
  },
  titleChanged: { name: 'page-title-updated', tell: (_event, title: string) => [title] },
  gone: {
    name: 'render-process-gone',
    tell: (_event, { reason }: Electron.RenderProcessGoneDetails) => [reason],
  },
  destroyed: plain('destroyed'),
  unresponsive: plain('unresponsive'),
  responsive: plain('responsive'),
  contextMenu: {
    name: 'context-menu',
    tell: (_event, { srcURL, x, y }: Electron.ContextMenuParams) => [{ mediaUrl: srcURL, x, y }],
  },
}

/** The user has reloaded a page that was still loading: what counts is how that ends. */
function nextLoad(page: Pick<ShellPage, 'on'>) {
  // The first of the four events settles the promise and later ones have no effect; `finally` then
  // removes all four listeners.
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const off = [
    page.on('loaded', resolve),
    page.on('loadFailed', reason => reject(new Error(reason))),
    page.on('gone', reason => reject(new Error(`The page's process ended: ${reason}`))),
    page.on('destroyed', () => reject(new Error('The window was closed.'))),
  ]
  return promise.finally(() => off.forEach(stop => stop()))
}

/** The page of one window, as the app sees it. */
export function createPage(
  contents: Electron.WebContents,
  popupMenu: ShellPage['popupMenu'],
): ShellPage & { contents: Electron.WebContents } {
  const page = {
    contents,
    load: (url: string) =>
      contents.loadURL(url).catch((error: { errno?: number }) => {
        // Contents that are destroyed send no further events, so waiting for the next load would
        // never end.
        if (error.errno !== ABORTED || contents.isDestroyed()) throw error
        return nextLoad(page)
      }),
    reload: () => contents.reload(),
    url: () => contents.getURL(),
    get crashed() {
      return !contents.isDestroyed() && contents.isCrashed()
    },
    capture: async () => (await contents.capturePage()).toPNG(),
    on<Name extends keyof PageEvents>(event: Name, listener: (...args: PageEvents[Name]) => void) {
      const { name, tell } = engineEvents[event]
      // The wrapper is what gets registered, so it is also what has to be taken off; `off` with
      // `listener` would remove nothing.
      const hear = (...given: unknown[]) => {
        const news = tell(...(given as never[]))
        if (news) listener(...news)
      }
      const emitter: EventEmitter = contents
      emitter.on(name, hear)
      return () => void emitter.off(name, hear)
    },
    send(channel: string, ...args: unknown[]) {
      // `isDestroyed` is asked first, since destroyed contents can't be asked anything else.
      if (contents.isDestroyed() || contents.isCrashed()) throw new Error('The page is gone.')
      contents.send(channel, ...args)
    },
    handle(handler: Parameters<ShellPage['handle']>[0]) {
      // Electron throws at a second handler for one channel; removing the old one lets a later
      // call replace it.
      contents.ipc.removeHandler(ASK)
      contents.ipc.handle(ASK, async (event, channel, args): Promise<Reply> => {
        try {
          const known = typeof channel === 'string' && Array.isArray(args)
          if (!known) throw new Error('This is no question.')
          // The `await` keeps a rejected handler inside the `try`, so that its message travels
          // back as `error`.
          return { result: await handler(senderOf(event.senderFrame), channel, args) }
        } catch (error) {
          return { error: messageOf(error) }
        }
      })
    },
    popupMenu,
  }
  return page
}

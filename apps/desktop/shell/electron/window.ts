import type { EventEmitter } from 'node:events'
import type * as Electron from 'electron'
import type { Off, ShellPage, ShellWindow, WindowOptions } from '#shell/shell'
import { createPage } from './page.ts'
import { staysAt } from './page-rules.ts'

type ElectronWindow = ShellWindow & { native: Electron.BrowserWindow }

export const nativeOf = (window: ShellWindow) => (window as ElectronWindow).native

type WebSetup = {
  session: Electron.Session
  /** The file of the bridge's script. */
  preload?: string
  devTools: boolean
}

/** How a window's options read in Electron. Only a page with a bridge draws its own title bar. */
export function nativeOptions(
  { bounds, minimum, title, background, parent, bridge }: WindowOptions,
  web: WebSetup,
): Electron.BrowserWindowConstructorOptions {
  return {
    ...bounds,
    ...(minimum && { minWidth: minimum.width, minHeight: minimum.height }),
    title,
    backgroundColor: background,
    show: false,
    ...(parent && { parent: nativeOf(parent) }),
    ...(bridge && { titleBarStyle: 'hidden', trafficLightPosition: { x: 14, y: 20 } }),
    autoHideMenuBar: true,
    webPreferences: {
      ...web,
      ...{ contextIsolation: true, nodeIntegration: false, sandbox: true, webSecurity: true },
    },
  }
}

/** A window and its page, as the app sees them. */
export function createWindow(
  native: Electron.BrowserWindow,
  { origin, onLeave }: Pick<WindowOptions, 'origin' | 'onLeave'>,
  popupMenu: ShellPage['popupMenu'],
): ShellWindow {
  const { webContents } = native
  webContents.setWindowOpenHandler(({ url }) => {
    onLeave?.({ url, kind: 'window' })
    return { action: 'deny' }
  })
  function holdNavigation(event: { url: string; isMainFrame: boolean; preventDefault(): void }) {
    if (!event.isMainFrame || staysAt(event.url, origin)) return
    event.preventDefault()
    onLeave?.({ url: event.url, kind: 'navigation' })
  }
  webContents.on('will-navigate', holdNavigation)
  webContents.on('will-redirect', holdNavigation)
  // the app has saved by then, and a plug-in's page could otherwise keep it from ending, without its server
  webContents.on('will-prevent-unload', event => event.preventDefault())

  let ignoring = false
  const holdInput = (event: Electron.Event) => ignoring && event.preventDefault()
  webContents.on('before-input-event', holdInput)
  webContents.on('before-mouse-event', holdInput)
  function setEnabled(enabled: boolean) {
    ignoring = !enabled
    // it saves now, maybe while it is hidden, and such a page's timers would let it wait for up to a minute
    webContents.setBackgroundThrottling(enabled)
    // macOS would lay a grey sheet over the window; on Windows this holds touch and pen as well
    if (process.platform === 'win32') native.setEnabled(enabled)
  }

  /** What a window that has gone is still asked for is no longer needed. */
  const whileOpen =
    <Args extends unknown[]>(act: (...args: Args) => void) =>
    (...args: Args) => {
      if (!native.isDestroyed()) act(...args)
    }
  function on(event: string, listener: (event: Electron.Event) => void): Off {
    const emitter: EventEmitter = native
    emitter.on(event, listener)
    return () => void emitter.off(event, listener)
  }
  function hide() {
    if (!native.isFullScreen()) return native.hide()
    // macOS would leave an empty black screen behind
    native.once('leave-full-screen', () => native.hide())
    native.setFullScreen(false)
  }

  const window: ElectronWindow = {
    native,
    page: createPage(webContents, popupMenu),
    show: whileOpen(() => native.show()),
    hide: whileOpen(hide),
    focus: whileOpen(() => native.focus()),
    minimize: whileOpen(() => native.minimize()),
    toggleMaximized: whileOpen(() => (native.isMaximized() ? native.unmaximize() : native.maximize())),
    toggleFullscreen: whileOpen(() => native.setFullScreen(!native.isFullScreen())),
    restore: whileOpen(() => native.isMinimized() && native.restore()),
    normalBounds: async () => native.getNormalBounds(),
    setBackground: whileOpen(color => native.setBackgroundColor(color)),
    setTitle: whileOpen(title => native.setTitle(title)),
    setEnabled: whileOpen(setEnabled),
    close: whileOpen(() => native.close()),
    destroy: whileOpen(() => native.destroy()),
    get destroyed() {
      return native.isDestroyed()
    },
    onClose: listener =>
      on('close', event => {
        if (!listener()) event.preventDefault()
      }),
    onClosed: listener => on('closed', () => listener()),
    onFocus: listener => on('focus', () => listener()),
  }
  return window
}

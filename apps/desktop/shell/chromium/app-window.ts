import type { CDPSession, Protocol, Target } from 'puppeteer-core'
import type { MenuItem, ShellWindow, WindowBounds, WindowOptions } from '#shell/shell'
import { createSignal } from '#shell/signal'
import { createAppPage } from './app-page.ts'
import type { ChromiumBrowser } from './browser.ts'
import { hideLinkAddresses } from './page/hide-link-addresses.ts'

export type AppWindow = ShellWindow & { session: CDPSession }

type WindowHooks = {
  userAgent?: string
  headless: boolean
  onShortcut(accelerator: string, window: ShellWindow): void
  onMenuChoice(item: MenuItem, window: ShellWindow): void
}

/** Makes a window of the app out of a blank page of the browser. */
export async function createAppWindow(
  { puppeteer, root }: ChromiumBrowser,
  target: Target,
  options: WindowOptions,
  hooks: WindowHooks,
): Promise<AppWindow> {
  const session = await target.createCDPSession()
  const closeRequested = createSignal<[], boolean>()
  const closed = createSignal()
  const focused = createSignal()

  if (!hooks.headless)
    await session.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${hideLinkAddresses})()` })
  const page = await createAppPage(session, options, {
    onCloseRequest: () => window.close(),
    onFocus() {
      focused.raise()
      quietly(rememberBounds())
    },
    onResize: () => quietly(rememberBounds()),
    onShortcut: accelerator => hooks.onShortcut(accelerator, window),
    onMenuChoice: item => hooks.onMenuChoice(item, window),
  })
  const { targetInfo } = await session.send('Target.getTargetInfo')
  const { targetId } = targetInfo
  const { windowId } = await root.send('Browser.getWindowForTarget', { targetId })

  /** For what the window does without being waited for: a window that has gone needs it no more. */
  const quietly = (work: Promise<unknown>) => void work.catch(() => {})
  const bounds = () => root.send('Browser.getWindowBounds', { windowId }).then(answer => answer.bounds)
  const setBounds = (next: Protocol.Browser.Bounds) =>
    root.send('Browser.setWindowBounds', { windowId, bounds: next })
  /** The browser only knows the present ones, so those of a window that still is normal are kept. */
  let normal = options.bounds
  async function rememberBounds() {
    const { windowState, left: x, top: y, width, height } = await bounds()
    if (windowState === 'normal') normal = { x, y, width, height } as WindowBounds
    return normal
  }
  async function toggle(state: 'maximized' | 'fullscreen') {
    const { windowState } = await bounds()
    await setBounds({ windowState: windowState === state ? 'normal' : state })
  }
  async function restore() {
    if ((await bounds()).windowState === 'minimized') await setBounds({ windowState: 'normal' })
  }
  const setBackground = (color: string) =>
    session.send('Emulation.setDefaultBackgroundColorOverride', { color: rgba(color) })

  function end() {
    if (window.destroyed) return
    window.destroyed = true
    puppeteer.off('targetdestroyed', endWithTarget).off('disconnected', end)
    page.end()
    closed.raise()
  }
  const endWithTarget = (gone: Target) => gone === target && end()
  puppeteer.on('targetdestroyed', endWithTarget).once('disconnected', end)

  const window: AppWindow = {
    session,
    page,
    show: () => window.restore(),
    hide: () => window.minimize(),
    focus: () => quietly(session.send('Page.bringToFront')),
    minimize: () => quietly(setBounds({ windowState: 'minimized' })),
    toggleMaximized: () => quietly(toggle('maximized')),
    toggleFullscreen: () => quietly(toggle('fullscreen')),
    normalBounds: rememberBounds,
    restore: () => quietly(restore()),
    setBackground: color => quietly(setBackground(color)),
    setTitle: page.setTitle,
    setEnabled: enabled => quietly(session.send('Input.setIgnoreInputEvents', { ignore: !enabled })),
    close() {
      if (closeRequested.raise().every(Boolean)) window.destroy()
    },
    destroy() {
      quietly(root.send('Target.closeTarget', { targetId }))
      end()
    },
    destroyed: false,
    onClose: closeRequested.on,
    onClosed: closed.on,
    onFocus: focused.on,
  }

  async function place({ x: left, y: top, width, height }: WindowBounds) {
    // a window that was maximised comes up so again, and only a normal one takes bounds
    if ((await bounds()).windowState !== 'normal') return
    await setBounds({ left, top, width, height })
    if (hooks.headless) return
    const [most, highest] = await readScreenSize(session)
    if (width <= most && height <= highest) return
    // what a frame takes is unknown here, so a window that is too large for its screen fills it
    await setBounds({ width: Math.min(width, most), height: Math.min(height, highest) })
    await setBounds({ windowState: 'maximized' })
  }
  await Promise.all([
    place(options.bounds),
    setBackground(options.background),
    // What isn't granted is refused without a question. Full screen only ever needs the user's touch.
    options.permissions &&
      root.send('Browser.grantPermissions', {
        origin: options.origin,
        permissions: options.permissions.filter(permission => permission !== 'fullscreen'),
      }),
    options.cookie &&
      session.send('Network.setCookie', {
        ...options.cookie,
        url: options.origin,
        // it goes to this port alone
        sourcePort: Number(new URL(options.origin).port),
        httpOnly: true,
        sameSite: 'Strict',
      }),
    hooks.userAgent &&
      session.send('Emulation.setUserAgentOverride', {
        userAgent: `${(await puppeteer.userAgent()).replace('Headless', '')} ${hooks.userAgent}`,
      }),
  ])
  return window
}

/** Width and height that the system's bars leave. */
async function readScreenSize(session: CDPSession): Promise<[number, number]> {
  const expression = '[screen.availWidth, screen.availHeight]'
  const { result } = await session.send('Runtime.evaluate', { expression, returnByValue: true })
  return result.value
}

/** "#0b0b0c" as the browser's protocol wants it. */
function rgba(color: string): Protocol.DOM.RGBA {
  const value = Number.parseInt(color.slice(1), 16)
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 }
}

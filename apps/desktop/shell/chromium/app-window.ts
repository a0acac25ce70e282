import type { Protocol, Target } from 'puppeteer-core'
import type { MenuItem, ShellWindow, WindowBounds, WindowOptions } from '#shell/shell'
import { createAppPage } from './app-page.ts'
import type { ChromiumBrowser } from './browser.ts'
import { createSignal } from './signal.ts'

export type AppWindow = ShellWindow & { target: Target }

type WindowHooks = {
  userAgent?: string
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

  const page = await createAppPage(session, options, {
    onCloseRequest: () => window.close(),
    onFocus: focused.raise,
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
    root.off('Target.targetInfoChanged', followTitle)
    page.raise('destroyed')
    closed.raise()
  }
  const endWithTarget = (gone: Target) => gone === target && end()
  puppeteer.on('targetdestroyed', endWithTarget).once('disconnected', end)

  let title = ''
  function followTitle({
    targetInfo: { targetId: changed, title: next },
  }: Protocol.Target.TargetInfoChangedEvent) {
    if (changed !== targetId || next === title) return
    title = next
    page.raise('titleChanged', next)
  }
  root.on('Target.targetInfoChanged', followTitle)

  const window: AppWindow = {
    target,
    page,
    show: () => window.restore(),
    hide: () => window.minimize(),
    focus: () => quietly(session.send('Page.bringToFront')),
    minimize: () => quietly(setBounds({ windowState: 'minimized' })),
    toggleMaximized: () => quietly(toggle('maximized')),
    toggleFullscreen: () => quietly(toggle('fullscreen')),
    async normalBounds() {
      const { left: x, top: y, width, height } = await bounds()
      return { x, y, width, height } as WindowBounds
    },
    restore: () => quietly(restore()),
    setBackground: color => quietly(setBackground(color)),
    setTitle(next) {
      title = next // the app's own title is no news to it
      quietly(session.send('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(next)}` }))
    },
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

  const { x: left, y: top, width, height } = options.bounds
  await Promise.all([
    setBounds({ left, top, width, height }),
    setBackground(options.background),
    options.cookie &&
      session.send('Network.setCookie', {
        ...options.cookie,
        url: options.origin,
        httpOnly: true,
        sameSite: 'Strict',
      }),
    hooks.userAgent &&
      session.send('Emulation.setUserAgentOverride', {
        userAgent: `${await puppeteer.userAgent()} ${hooks.userAgent}`,
      }),
  ])
  return window
}

/** "#0b0b0c" as the browser's protocol wants it. */
function rgba(color: string): Protocol.DOM.RGBA {
  const value = Number.parseInt(color.slice(1), 16)
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 }
}

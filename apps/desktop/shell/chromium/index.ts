import { once } from 'node:events'
import { release } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import type { Download, MenuItem, Shell, ShellWindow } from '#shell/shell'
import { createSignal } from '#shell/signal'
import { createAppWindow } from './app-window.ts'
import type { AppWindow } from './app-window.ts'
import { startBrowser } from './browser.ts'
import type { ChromiumBrowser } from './browser.ts'
import { createClipboard } from './clipboard.ts'
import { openDeskPage } from './desk-page.ts'
import type { DeskPage } from './desk-page.ts'
import { createDialogs } from './dialogs.ts'
import { catchDownloads } from './downloads.ts'
import { mendFileDialogs } from './file-dialogs.ts'
import { findChromium } from './find-chromium.ts'
import { createPopups } from './popups.ts'
import { claimProfile } from './profile.ts'
import { createSecretStorage, fileKeeper, ringKeeper } from './secrets.ts'
import { takeInstanceLock } from './single-instance.ts'
import { systemCalls } from './system-calls.ts'
import { systemLanguages } from './system-languages.ts'
import { userFolders } from './user-folders.ts'
import { utf8Locale } from './utf8-locale.ts'

export type ChromiumShellOptions = {
  /** Names the user-data folder. */
  name: string
  packaged: boolean
  /** The folder of the app's own resources. */
  resources: string
  /** In place of the folder that the system's settings and `name` give. */
  userData?: string
  /** Follows the browser's own user agent. */
  userAgent?: string
  /** The engine's switches. */
  switches?: Record<string, string | true>
  /** Stands in the place of what this desktop offers. */
  standIns?: Partial<Shell>
  /** Lends the page of every window that opens. */
  onPage?: (page: Page) => void
}

/** The desktop as a Chromium window and the programs beside it give it. */
export async function createChromiumShell(options: ChromiumShellOptions): Promise<Shell> {
  const headless = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  const folders = userFolders(options.name)
  const paths = { ...folders, userData: options.userData ?? folders.userData }
  const ended = new AbortController()
  // the app sets folders of its own for everything else that it runs
  const env = { ...process.env, ...utf8Locale(process.env) }
  const languages = systemLanguages(process.env)

  const quitRequested = createSignal<[], boolean>()
  const allWindowsClosed = createSignal()
  const childGone = createSignal<[{ name: string; reason: string; exitCode: number }]>()
  const downloaded = createSignal<[Download], Promise<void>>()
  const windows = new Set<AppWindow>()
  const shortcuts = new Map<string, MenuItem>()
  let running: (ChromiumBrowser & { openPopup: ReturnType<typeof createPopups> }) | null = null
  let desk: Promise<DeskPage> | null = null

  function browser() {
    if (!running) throw new Error('The desktop side has not been started.')
    return running
  }
  const deskPage = () => (desk ??= openDeskPage(browser()))

  function runMenuItem(item: MenuItem, window: ShellWindow) {
    if (item.role === 'fullscreen') window.toggleFullscreen()
    item.run?.(window)
  }

  async function end(code: number) {
    if (ended.signal.aborted) return
    ended.abort()
    for (const window of windows) window.destroy()
    // what is left after that ends with this process
    if (running) await Promise.race([endBrowser(running), sleep(5000)])
    process.exit(code)
  }

  const shell: Shell = {
    packaged: options.packaged,
    platform: process.platform,
    systemVersion: release(),
    executable: process.execPath,
    resources: options.resources,
    locale: Intl.DateTimeFormat().resolvedOptions().locale,
    systemTitleBar: !headless,
    paths,

    takeInstanceLock: onSecondStart => takeInstanceLock(paths.userData, process.argv.slice(2), onSecondStart),
    async start(background = '') {
      if (headless) console.log('There is no display: the window runs headless.')
      const started = await startBrowser({
        executable: findChromium(),
        profile: await claimProfile(paths.userData),
        headless,
        switches: { ...(languages && { 'accept-lang': languages }), ...options.switches },
        background,
        env,
      })
      running = { ...started, openPopup: createPopups(started) }
      await catchDownloads(started, join(paths.userData, 'downloads'), download =>
        Promise.all(downloaded.raise(download)),
      )
      started.puppeteer.process()?.once('exit', (code, signal) => {
        if (code !== 0) childGone.raise({ name: 'browser', reason: signal ?? 'exited', exitCode: code ?? -1 })
      })
      // the user closed the blank window, or it ended by itself: without a window nobody else would end the app
      started.puppeteer.once('disconnected', () => windows.size === 0 && shell.exit(0))
    },
    darkAppearance: async () =>
      (await deskPage()).run(() => matchMedia('(prefers-color-scheme: dark)').matches),

    onQuitRequest: quitRequested.on,
    onAllWindowsClosed: allWindowsClosed.on,
    // links come as arguments of a second start, and there is no dock
    onActivate: () => () => {},
    registerScheme() {},
    onChildGone: childGone.on,
    quit() {
      if (!ended.signal.aborted && quitRequested.raise().every(Boolean)) void end(0)
    },
    exit: code => void end(code),

    async openWindow(given) {
      const { firstPage, openPopup } = browser()
      const [opener] = windows
      const target = opener ? await openPopup(opener.session, given.bounds) : firstPage
      const window = await createAppWindow(browser(), target, given, {
        userAgent: options.userAgent,
        headless,
        onShortcut(keys, focused) {
          const item = shortcuts.get(keys)
          if (item) runMenuItem(item, focused)
        },
        onMenuChoice: runMenuItem,
      })
      if (!headless) await mendFileDialogs(window.session, given.title, ended.signal)
      windows.add(window)
      const offParent = given.parent?.onClosed(() => window.destroy())
      window.onClosed(() => {
        offParent?.()
        windows.delete(window)
        if (windows.size === 0) allWindowsClosed.raise()
      })
      if (options.onPage) options.onPage((await target.page())!)
      return window
    },
    onDownload: downloaded.on,
    clearWebCache: async () => (await deskPage()).clearCache(),

    setApplicationMenu(menu) {
      shortcuts.clear()
      for (const item of menu.flatMap(group => group.items)) {
        const keys = item.role === 'fullscreen' ? 'F11' : item.shortcut
        if (keys) shortcuts.set(keys, item)
      }
    },
    createTray: () => null,
    // a browser's windows can't float, and its pages can't drag files of the system
    openPanel: async () => null,
    loadIcon: async () => '',
    startFileDrag() {},

    ...createDialogs(headless, ended.signal),
    ...systemCalls,
    ...options.standIns,

    clipboard: createClipboard(deskPage),
    secrets: createSecretStorage([ringKeeper(options.name), fileKeeper(paths.userData)]),
  }
  // also during the start: a browser or a dialog that is left alone would stay for a while
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => shell.quit())
  return shell
}

/**
 * Ends in order, so that the browser writes what its pages have stored. It may be ending already, after its last
 * window; its library's own `close` would kill it then.
 */
async function endBrowser({ puppeteer, root }: ChromiumBrowser) {
  const program = puppeteer.process()
  if (!program || program.exitCode !== null || program.signalCode) return
  root.send('Browser.close').catch(() => undefined)
  await once(program, 'exit')
}

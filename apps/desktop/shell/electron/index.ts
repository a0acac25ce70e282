/*
 * Builds the app's `Shell` on top of Electron. Names, folders, switches and listeners are set
 * while the function runs; what needs a ready Electron waits until `start` or later. Electron's
 * app events are passed on through signals, and quitting depends on the answers these bring back.
 * The `windows` map ties each native window from `openWindow` to its wrapper and options;
 * permission checks and menu clicks look there to learn which window they concern. The caller
 * awaits `start` before it opens windows, so that the session they share is guarded first.
 */
import { mkdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type * as Electron from 'electron'
import type { Download, Shell, ShellWindow, WindowOptions } from '#shell/shell'
import { createSignal } from '#shell/signal'
import { createClipboard } from './clipboard.ts'
import { createDialogs } from './dialogs.ts'
import { menuTemplate } from './menus.ts'
import type { createPage } from './page.ts'
import { openPanel } from './panel.ts'
import { findPreloadFile } from './preload-files.ts'
import { catchDownloads, guardSession, sendCookie } from './web-session.ts'
import { createWindow, nativeOptions } from './window.ts'
import { placeWindow } from './window-place.ts'

export type ElectronShellOptions = {
  /** Names the app, and with it the user-data folder. */
  name: string
  /** The folder of the app's own resources. */
  resources: string
  /** The folder of the pages' first scripts. */
  preloads: string
  /** In place of the folder that the system and `name` give. */
  userData?: string
  /** What the app adds to the browser's own user agent. */
  userAgent: string
  /** The engine's switches. */
  switches: Record<string, string | true>
}

/** A packaged app lets nobody look into its pages from outside. */
const DEBUGGING_SWITCHES = ['remote-debugging-port', 'remote-debugging-pipe', 'remote-debugging-address']

/**
 * The desktop as Electron gives it. It has to be made while Electron still starts: names, folders and switches come
 * too late afterwards. Electron itself comes in as an argument, since importing it anywhere else fetches it.
 */
export function createElectronShell(electron: typeof Electron, options: ElectronShellOptions): Shell {
  const { app, BrowserWindow, Menu, nativeImage, nativeTheme, safeStorage, session, Tray } = electron
  const appData = app.getPath('appData')
  // An explicit `userData` wins; otherwise `appData` and the name are joined, so the name `demo`
  // gives a folder `demo` below `appData`. The mode applies when the folder is created and leaves
  // an existing one as it is.
  const userData = options.userData ?? join(appData, options.name)
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  app.setName(options.name)
  app.setPath('userData', userData)
  // `true` stands for a switch without a value, which is why the value is spread from an array
  // that may be empty.
  for (const [name, value] of Object.entries(options.switches))
    app.commandLine.appendSwitch(name, ...(value === true ? [] : [value]))
  // Comes after the loop, so that `options.switches` can't bring these back in a packaged app.
  if (app.isPackaged) DEBUGGING_SWITCHES.forEach(name => app.commandLine.removeSwitch(name))

  const quitRequested = createSignal<[], boolean>()
  const allWindowsClosed = createSignal()
  const activated = createSignal<[url: string | null]>()
  const downloaded = createSignal<[Download], Promise<void>>()
  const windows = new Map<Electron.BaseWindow, { window: ShellWindow; options: WindowOptions }>()
  // A function, because sessions can't be had before Electron is ready. The same partition name
  // gives the same session each time, and `persist:` keeps its data on disk.
  const webSession = () => session.fromPartition('persist:quor-desktop')

  // One false answer holds the quit. With no answers `every` yields true, so an app without
  // listeners quits at once.
  const holdQuit = (event: { preventDefault(): void }) => {
    if (!quitRequested.raise().every(Boolean)) event.preventDefault()
  }
  app.on('before-quit', holdQuit)
  // Merely listening here stops Electron from quitting by itself when the last window closes; that
  // decision passes to the listeners.
  app.on('window-all-closed', allWindowsClosed.raise)
  app.on('activate', () => activated.raise(null))
  app.on('open-url', (event, url) => {
    event.preventDefault()
    activated.raise(url)
  })

  // Null for a native window that isn't in the map, such as a panel or one that has closed.
  const windowOf = (native: Electron.BaseWindow | undefined) =>
    (native && windows.get(native)?.window) ?? null
  const buildMenu = (items: Parameters<typeof menuTemplate>[0]) =>
    Menu.buildFromTemplate(menuTemplate(items, windowOf))

  return {
    packaged: app.isPackaged,
    platform: process.platform,
    systemVersion: process.getSystemVersion(),
    executable: process.execPath,
    resources: options.resources,
    locale: Intl.DateTimeFormat().resolvedOptions().locale,
    systemTitleBar: false,
    paths: { home: app.getPath('home'), appData, userData, downloads: app.getPath('downloads') },

    async takeInstanceLock(onSecondStart) {
      // The second process hands over its own arguments as data, since Chromium may reorder or
      // extend the command line it forwards. That process gets false; the first one hears
      // `second-instance`.
      if (!app.requestSingleInstanceLock({ args: process.argv.slice(1) })) return false
      app.on('second-instance', (_event, _args, _folder, given) =>
        onSecondStart((given as { args: string[] }).args),
      )
      return true
    },
    async start() {
      await app.whenReady()
      // The map is read at each request, so windows opened after `start` count too. Contents
      // without an entry give undefined, which `mayHave` refuses.
      guardSession(webSession(), options.userAgent, contents => {
        const native = contents && BrowserWindow.fromWebContents(contents)
        return native ? windows.get(native)?.options : undefined
      })
      // Empties its folder first, so a process that failed to get the instance lock must not come
      // this far: it would delete the running app's downloads. The offer ends when all listeners
      // have finished.
      catchDownloads(webSession(), join(userData, 'downloads'), download =>
        Promise.all(downloaded.raise(download)),
      )
    },
    darkAppearance: async () => nativeTheme.shouldUseDarkColors,

    onQuitRequest: quitRequested.on,
    onAllWindowsClosed: allWindowsClosed.on,
    onActivate: activated.on,
    registerScheme: scheme => void app.setAsDefaultProtocolClient(scheme),
    onChildGone(listener) {
      const hear = (_event: unknown, { name, type, reason, exitCode }: Electron.Details) =>
        listener({ name: name ?? type, reason, exitCode })
      app.on('child-process-gone', hear)
      return () => void app.off('child-process-gone', hear)
    },
    quit: () => app.quit(),
    // Unlike `quit`, this raises no `before-quit`, so nobody is asked.
    exit: code => app.exit(code),

    async openWindow(given) {
      // Has to precede the page's first request, which would otherwise reach the server without
      // the cookie.
      sendCookie(webSession(), given)
      const web = {
        session: webSession(),
        ...(given.bridge && { preload: findPreloadFile(options.preloads, given.bridge) }),
        devTools: !app.isPackaged,
      }
      const { screen } = electron // isn't there before Electron is ready
      // The primary display comes first because `placeWindow` falls back to the first work area.
      // That it occurs twice changes nothing.
      const displays = [screen.getPrimaryDisplay(), ...screen.getAllDisplays()]
      const workAreas = displays.map(({ workArea }) => workArea)
      const bounds = placeWindow(given.bounds, workAreas)
      const native = new BrowserWindow(nativeOptions({ ...given, bounds }, web))
      const window = createWindow(native, given, (items, at) =>
        buildMenu(items).popup({ window: native, x: Math.round(at.x), y: Math.round(at.y) }),
      )
      // Registered before the caller can load a page, so that the page's first permission request
      // finds its options. The entry goes when the window closes.
      windows.set(native, { window, options: given })
      native.once('closed', () => windows.delete(native))
      native.once('ready-to-show', window.show)
      // Windows asks here, and nowhere else, before it shuts down or logs the user off
      native.on('query-session-end', holdQuit)
      return window
    },
    openPanel: async panel => openPanel(electron, panel, findPreloadFile(options.preloads, panel.bridge)),
    onDownload: downloaded.on,
    clearWebCache: () => webSession().clearCache(),

    setApplicationMenu(groups) {
      const template = groups.map(({ label, items }) => ({ label, submenu: menuTemplate(items, windowOf) }))
      Menu.setApplicationMenu(Menu.buildFromTemplate(template))
    },
    createTray({ icon, title, onOpen }) {
      const image = nativeImage.createFromPath(icon)
      // An icon that can't be read means no tray, and the caller gets null.
      if (image.isEmpty()) return null
      const tray = new Tray(image)
      tray.setToolTip(title)
      tray.on('click', onOpen)
      return {
        setMenu: items => tray.isDestroyed() || tray.setContextMenu(buildMenu(items)),
        remove: () => tray.isDestroyed() || tray.destroy(),
      }
    },

    ...createDialogs(electron),
    openExternal: url => electron.shell.openExternal(url),
    openPath: path => electron.shell.openPath(path),
    revealPath: path => electron.shell.showItemInFolder(path),
    trashPath: path => electron.shell.trashItem(path),
    async loadIcon(file, size) {
      let image = nativeImage.createFromPath(file)
      // A second try with the file's bytes. A missing file therefore rejects in `readFile`, while
      // one that is no image ends as an empty string.
      if (image.isEmpty()) image = nativeImage.createFromBuffer(await readFile(file))
      return image.isEmpty() ? '' : image.resize({ width: size, height: size, quality: 'best' }).toDataURL()
    },
    startFileDrag(page, file, icon) {
      // Works for pages made by `createPage` alone, since `ShellPage` itself doesn't declare
      // `contents`.
      const { contents } = page as ReturnType<typeof createPage>
      contents.startDrag({ file, icon: nativeImage.createFromDataURL(icon) })
    },

    clipboard: createClipboard(electron),
    // the local server starts beside Electron, and may ask first
    secrets: {
      available: () => app.whenReady().then(() => safeStorage.isAsyncEncryptionAvailable()),
      encrypt: text => app.whenReady().then(() => safeStorage.encryptStringAsync(text)),
      decrypt: bytes => app.whenReady().then(() => safeStorage.decryptStringAsync(Buffer.from(bytes))),
    },
  }
}

import type { SecretStorage } from '#contracts/desktop/secret-storage'

/**
 * What the operating system's desktop offers, as the host sees it. One folder beside this file holds one
 * implementation. Every `on…` returns a function that takes the listener off again.
 */
export type Shell = {
  /** Built and installed, not run from its sources. */
  packaged: boolean
  platform: NodeJS.Platform
  /** The system's version number, as text; on macOS the one that users know, such as "14.2". */
  systemVersion: string
  /** The running program and the folder of its resources. */
  executable: string
  resources: string
  /** The system's language, as a tag. */
  locale: string
  /** Windows have the system's title bar and buttons, which the shell can't hide. */
  systemTitleBar: boolean
  paths: { home: string; appData: string; userData: string; downloads: string }

  /** False when another instance holds the lock; that one then gets this start's arguments. */
  takeInstanceLock(onSecondStart: (args: string[]) => void): Promise<boolean>
  /**
   * Starts the desktop side; windows can be opened afterwards. `background` is the colour of a window that may
   * already show, "" for that of the system's appearance.
   */
  start(background?: string): Promise<void>
  darkAppearance(): Promise<boolean>

  /** The user or the system asks the app to quit. Answer false to keep it from ending now. */
  onQuitRequest(listener: () => boolean): Off
  onAllWindowsClosed(listener: () => void): Off
  /** A link of the app's own scheme, or a click on its dock icon (null). */
  onActivate(listener: (url: string | null) => void): Off
  /** Has the system open links of this scheme with the app, where that isn't settled when it is installed. */
  registerScheme(scheme: string): void
  onChildGone(listener: (child: { name: string; reason: string; exitCode: number }) => void): Off
  /** Raises a quit request first; ends every window and the desktop side after it. */
  quit(): void
  exit(code: number): void

  openWindow(options: WindowOptions): Promise<ShellWindow>
  /** Null where a desktop has no such thing. */
  openPanel(options: PanelOptions): Promise<ShellPanel | null>
  /** A page's download has ended. Its file is there until the listener has finished. */
  onDownload(listener: (download: Download) => Promise<void>): Off
  clearWebCache(): Promise<void>

  /** Null where the system has no menu bar: the same commands are then reached by their shortcuts. */
  setApplicationMenu(menu: MenuGroup[]): void
  /** Null where there is no tray, or the icon can't be read. */
  createTray(options: { icon: string; title: string; onOpen: () => void }): Tray | null

  showError(title: string, text: string): Promise<void>
  ask(question: Question): Promise<number>
  pickFolder(options: { title: string; start: string; parent?: ShellWindow }): Promise<string | null>
  pickSavePath(options: { folder: string; name: string; parent?: ShellWindow }): Promise<string | null>

  /** Opens a web address in the user's browser. */
  openExternal(url: string): Promise<void>
  /** Opens a file or folder with its program; answers an error text, "" on success. */
  openPath(path: string): Promise<string>
  revealPath(path: string): void
  trashPath(path: string): Promise<void>
  /** A picture file as a square PNG data URL; "" where it can't be read. */
  loadIcon(file: string, size: number): Promise<string>
  /** Turns the drag that has begun in a page into the system's drag of a file, where the desktop can. */
  startFileDrag(page: ShellPage, file: string, icon: string): void

  clipboard: ShellClipboard
  secrets: SecretStorage
}

export type Off = () => void

/** Without `saveTo` it has failed. */
export type Download = { name: string; saveTo?(path: string): Promise<void> }

export type WindowBounds = { x?: number; y?: number; width: number; height: number }

export type WindowOptions = {
  bounds: WindowBounds
  minimum?: { width: number; height: number }
  title: string
  background: string
  /** A window that belongs to this one and closes with it. */
  parent?: ShellWindow
  /** The server whose pages this window may show, with the cookie that admits it. */
  origin: string
  cookie?: { name: string; value: string }
  /**
   * Runs in the page before the page's own code. It is carried over as source text, so it can use nothing but
   * its argument and the page's globals.
   */
  bridge?: (transport: PageTransport) => void
  /** The permissions that the page's main frame may have on `origin`; all others are refused. */
  permissions?: Array<'pointerLock' | 'fullscreen'>
  /** The page asks for a new window or leaves `origin`; the shell has refused it already. */
  onLeave?: (request: { url: string; kind: 'window' | 'navigation' }) => void
}

/**
 * A small card that floats above every program: transparent, without frame, shadow or a place in the task bar; it can
 * be moved but not resized, minimised or maximised. It shows itself when it is ready, and doesn't take the focus.
 */
export type PanelOptions = {
  /** The window on whose display it stands. */
  beside: ShellWindow
  size: { width: number; height: number }
  /** From the edges of that display's work area. */
  inset: { right: number; top: number }
  /** Its only document, which runs in a sandbox. */
  url: string
  bridge: NonNullable<WindowOptions['bridge']>
}

export type ShellPanel = Pick<ShellWindow, 'page' | 'destroy' | 'destroyed' | 'onClosed'>

/** The page's end of the bridge. */
export type PageTransport = {
  request(channel: string, ...args: unknown[]): Promise<unknown>
  on(channel: string, listener: (...args: unknown[]) => void): void
  /** Gives the page a global object that it can call but not change. */
  publish(name: string, members: object): void
}

/** Who calls over the bridge. */
export type BridgeSender = { mainFrame: boolean; url: string }

export type ShellWindow = {
  page: ShellPage
  show(): void
  hide(): void
  focus(): void
  minimize(): void
  /** Maximises, or restores what is maximised. */
  toggleMaximized(): void
  toggleFullscreen(): void
  restore(): void
  /** Where the window is when it is neither maximised nor minimised. */
  normalBounds(): Promise<WindowBounds>
  setBackground(color: string): void
  setTitle(title: string): void
  /** A disabled window ignores the user. */
  setEnabled(enabled: boolean): void
  /** Asks the window to close, as its close button does. */
  close(): void
  /** Closes it at once, without asking. */
  destroy(): void
  destroyed: boolean
  /** Answer false to keep the window open. */
  onClose(listener: () => boolean): Off
  onClosed(listener: () => void): Off
  onFocus(listener: () => void): Off
}

export type PageEvents = {
  /** The main frame shows another document. */
  committed: []
  loaded: []
  loadFailed: [reason: string]
  titleChanged: [title: string]
  /** The page's process ended. */
  gone: [reason: string]
  destroyed: []
  unresponsive: []
  responsive: []
  contextMenu: [target: { mediaUrl: string; x: number; y: number }]
}

export type ShellPage = {
  /** Resolves when the page has loaded. */
  load(url: string): Promise<void>
  reload(): void
  url(): string
  crashed: boolean
  /** A PNG picture of the page. */
  capture(): Promise<Uint8Array>
  on<Name extends keyof PageEvents>(event: Name, listener: (...args: PageEvents[Name]) => void): Off
  /** Throws when the page can't be reached. */
  send(channel: string, ...args: unknown[]): void
  /** One handler answers everything that the page's bridge asks. */
  handle(handler: (sender: BridgeSender, channel: string, args: unknown[]) => unknown): void
  popupMenu(items: MenuItem[], at: { x: number; y: number }): void
}

export type MenuRole =
  | 'about'
  | 'hide'
  | 'hideOthers'
  | 'quit'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'fullscreen'

export type MenuItem = {
  label: string
  role?: MenuRole
  /** For instance "CommandOrControl+R". */
  shortcut?: string
  run?: (window: ShellWindow | null) => void
}

export type MenuGroup = { label: string; items: MenuItem[] }

export type Tray = { setMenu(items: MenuItem[]): void; remove(): void }

export type Question = {
  parent?: ShellWindow
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that Enter and Escape choose. */
  defaultButton: number
}

export type ShellClipboard = {
  readText(): Promise<string>
  writeText(text: string): Promise<void>
  /** Every media type that an item offers, with a way to read its bytes. */
  readItems(): Promise<Array<{ types: string[]; read(type: string): Promise<Uint8Array | null> }>>
  /** False when the bytes are no image. */
  writeImage(png: Uint8Array): Promise<boolean>
}

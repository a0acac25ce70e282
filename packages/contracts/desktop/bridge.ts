/**
 * What the page can ask of the desktop host. A member's row in `bridgeChannels` is its wire name; its type here
 * is the host's handler. The page sees all of them as promises, as `quorDesktop`.
 */
export type BridgeRequests = {
  /** A colour such as "#0b0b0c"; anything else is ignored. */
  setWindowBackground(color: string): void
  openModelSignIn(url: string): void
  /** The id that every request of this page carries in `x-quorvex-document`. */
  getDocumentEpoch(): string
  /** True when the id was that of the pending change. */
  completeSessionChange(id: string): boolean
  /** Saves first, then reloads the page. */
  reload(): void

  readClipboardText(): string
  writeClipboardText(text: string): void
  /** The clipboard's image, if it holds one. */
  readClipboardMedia(): ClipboardMedia[]
  writeClipboardImage(bytes: Uint8Array): void

  computerStatus(): ComputerStatus
  openComputerPermissions(texts?: { title?: string; hint?: string; close?: string }): void
  computerDiskAccess(): 'granted' | 'missing' | 'unknown'
  /** A PNG data URL, or "". */
  computerAppIcon(): string
  dragComputerApp(): void
  revealComputerDirectory(): void
  enableComputer(): ComputerStatus
  disableComputer(): ComputerStatus
  chooseComputerDirectory(): ComputerStatus

  minimize(): void
  /** Restores a maximised window. */
  maximize(): void
  close(): void

  /** The error text of the system, "" on success. */
  openData(): string
  applyMcpConfig(request: McpAccess & { client: string }): McpConfigResult
  prepareCanvasPlugin(request: McpAccess & { client: string }): void
  mcpAgents(request: McpAccess): McpAgent[]
  mcpLauncher(): McpLauncher | null
  dataDirectory(): { path: string }

  updateStatus(): UpdateStatus
  checkForUpdates(): UpdateStatus
  downloadUpdate(): UpdateStatus
  quitAndInstall(): void
  openUpdatePage(): void

  // The bridge's own requests, which the page doesn't see.
  saveReady(): void
  saveComplete(id: string, ok: boolean, message?: string): boolean
  setLanguage(tag: string): void
}

export const bridgeChannels = {
  setWindowBackground: 'desktop:window-background',
  openModelSignIn: 'desktop:open-model-sign-in',
  getDocumentEpoch: 'desktop:document-epoch',
  completeSessionChange: 'desktop:session-complete',
  reload: 'desktop:reload',
  readClipboardText: 'desktop:clipboard-text',
  writeClipboardText: 'desktop:clipboard-write-text',
  readClipboardMedia: 'desktop:clipboard-media',
  writeClipboardImage: 'desktop:clipboard-write-image',
  computerStatus: 'desktop:computer-status',
  openComputerPermissions: 'desktop:computer-permissions',
  computerDiskAccess: 'desktop:computer-disk-access',
  computerAppIcon: 'desktop:computer-app-icon',
  dragComputerApp: 'desktop:computer-drag',
  revealComputerDirectory: 'desktop:computer-reveal',
  enableComputer: 'desktop:computer-enable',
  disableComputer: 'desktop:computer-disable',
  chooseComputerDirectory: 'desktop:computer-directory',
  minimize: 'desktop:minimize',
  maximize: 'desktop:maximize',
  close: 'desktop:close',
  openData: 'desktop:open-data',
  applyMcpConfig: 'desktop:mcp-apply',
  prepareCanvasPlugin: 'desktop:canvas-plugin-prepare',
  mcpAgents: 'desktop:mcp-agents',
  mcpLauncher: 'desktop:mcp-launcher',
  dataDirectory: 'desktop:data-directory',
  updateStatus: 'desktop:update-status',
  checkForUpdates: 'desktop:update-check',
  downloadUpdate: 'desktop:update-download',
  quitAndInstall: 'desktop:update-install',
  openUpdatePage: 'desktop:update-page',
  saveReady: 'desktop:save-ready',
  saveComplete: 'desktop:save-complete',
  setLanguage: 'desktop:language',
} as const satisfies Record<keyof BridgeRequests, string>

/** What the host tells the page without being asked. */
export type BridgePushes = {
  'desktop:update-status': [status: UpdateStatus]
  'desktop:save-before-close': [requestId: string]
  'desktop:session-restored': [changeId: string]
  /** The user has let an outside agent in. */
  'desktop:mcp-enabled': []
}

/** The page's global `quorDesktop`; absent in a plain browser. */
export type QuorDesktop = PageMembers & {
  [Name in Exclude<keyof BridgeRequests, 'saveReady' | 'saveComplete' | 'setLanguage'>]: (
    ...args: Parameters<BridgeRequests[Name]>
  ) => Promise<ReturnType<BridgeRequests[Name]>>
}

type PageMembers = {
  platform: NodeJS.Platform
  /** The window has the system's title bar, so the page draws no buttons of its own. */
  systemTitleBar: boolean
  /** Called before the window closes, reloads or changes account. Answers how to take it off again. */
  registerSaveHandler(handler: () => unknown): () => void
  /** Runs every save handler; fails with the first failure once all have finished. */
  flushSave(): Promise<void>
  /**
   * The id of an account change that this page has yet to show. The window event `quor-desktop-session` announces
   * it; `completeSessionChange` confirms it.
   */
  getSessionTransition(): string | null
  onUpdateStatus(listener: (status: UpdateStatus) => void): () => void
}

export type ClipboardMedia = {
  name: string
  type: string
  /** Base64 */
  data: string
  /** What was copied, if the image may only be a picture of it. */
  html?: string
}

/** Whether agents may use this device for the signed-in account, and where they work. */
export type ComputerStatus = { enabled: boolean; directory: string; platform?: string; error?: string }

type McpAccess = { endpoint: string; token: string }
export type McpLauncher = { command: string; args: string[] }
type McpConfigResult = { path: string; backup: string | null; restart: boolean }
type McpAgent = {
  client: string
  detected: boolean
  config: { path: string; state: 'missing' | 'current' | 'outdated' }
}

export type UpdateStatus = {
  canCheck: boolean
  canInstall: boolean
  currentVersion: string
  /** "dev": this build has no updates. */
  state: 'idle' | 'dev' | 'checking' | 'latest' | 'available' | 'downloading' | 'ready' | 'failed'
  version: string | null
  /** Download progress from 0 to 100. */
  percent: number | null
}

declare global {
  interface Window {
    quorDesktop?: QuorDesktop
  }
}

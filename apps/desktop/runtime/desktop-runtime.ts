import type { CredentialProtection } from '#adapters/credentials/session-storage'
import type { CloudFetch, CloudGateway } from '#cloud-client/cloud-gateway'
import type { ComputerStatus } from '#contracts/desktop/bridge'
import type { SecretStorage } from '#contracts/desktop/secret-storage'
import type { SignInSettings } from '#contracts/models/vendor-addresses'

/** What the host gives the local server at start. */
export type DesktopRuntimeOptions = {
  /** The data directory; every store of the server lives below it. */
  directory: string
  /** A folder that the user finds, for what they put back from the system's trash. */
  restoredFolder: string
  credentialProtection: CredentialProtection
  /** The operating system's protection of small secrets; called when it is first needed. */
  getSafeStorage: () => SecretStorage
  /** Folder of the built page: `index.html` and `assets/`. */
  webRoot: string
  /** Origin of the cloud service. */
  origin: string
  previewArchiveOrigin?: string
  /** The app as users get it: switches for developers have no effect. */
  packaged: boolean
  /** Carries the requests to the cloud service and to model vendors. */
  requestFetch: CloudFetch
  /** The search service, where it isn't the usual one, and its key. */
  webSearch?: { endpoint?: string; key?: string }
  /** Without them, the sign-ins that need them aren't offered. */
  signIn?: SignInSettings
  /** After how many milliseconds an outside agent's call goes on without its request. */
  answerAgentsWithin?: number
  native: NativeActions
}

/** Shell actions that the server may ask for. */
export type NativeActions = {
  /**
   * Saves the page's work, calls `apply`, and waits until the page shows the new account. Nobody has asked for it when
   * the session has `lapsed`.
   */
  changeSession(apply: () => void, lapsed: boolean): Promise<void>
  reveal(path: string): void
  trash(path: string): Promise<void>
  /** False when the user cancels. */
  save(source: string, name: string): Promise<boolean>
  /** Asks the user whether an outside agent may come in, and grants it. Without a window nobody can say yes. */
  admitAgent?(client: { name: string; redirectUri: string }, signal: AbortSignal): Promise<boolean>
}

/** The running server, as the host sees it. */
export type DesktopRuntime = {
  /** The server's origin, without a trailing slash. */
  address: string
  /** Value of the cookie that admits the window. */
  token: string
  stop(): Promise<void>
  renderer: {
    /** The main frame shows a new document. */
    committed(): void
    /** The page's process ended or the page was destroyed. */
    retire(): void
    /** The current document's id; throws when there is none. */
    epoch(): string
  }
  /** A project file's path on this device; makes a named copy when it has none of its own. */
  localFile(path: string, project: string): Promise<{ path: string }>
  /** The signed-in cloud account. */
  cloud: CloudGateway
  /** What a paired canvas plug-in needs to reach this server; refuses when the account has changed. */
  grantCanvasPluginAccess(account: string, authRevision: number): Promise<{ endpoint: string; token: string }>
  computer: DeviceControl
}

export type DeviceControl = {
  status(refresh?: boolean): ComputerStatus
  grant(account: string): Promise<ComputerStatus>
  revoke(): Promise<ComputerStatus>
  setDirectory(path: string, account: string): Promise<ComputerStatus>
}

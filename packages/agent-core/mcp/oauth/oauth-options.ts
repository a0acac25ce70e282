import type { SqliteDatabase } from '#runtime-core/sqlite-database'

export type OAuthOptions = {
  /** The server's own origin. */
  issuer: string
  database: SqliteDatabase
  /** The signed-in account, or "". */
  account(): string
  /** Whether that account lets outside agents in. */
  isEnabled(): Promise<boolean>
  /** Asks the user in the app's window, and switches access on when they agree. A browser has no sign-in to show. */
  vouchFor(client: { name: string; redirectUri: string }, signal: AbortSignal): Promise<boolean>
}

/*
 * Keeps OAuth clients, authorization codes and tokens in three SQLite tables. Codes and tokens are
 * made from random bytes, returned once in clear and stored as a SHA-256 digest, so each lookup
 * hashes what it is given and searches for that. Expiry is checked in the queries against the
 * present time. A code is read with code and then spent with useCode, while tokens stay valid
 * until they expire or revokeAll marks them.
 */
import { hash, randomBytes } from 'node:crypto'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'

export type OAuthStore = ReturnType<typeof createOAuthStore>
export type OAuthGrant = { client_id: string; user_id: string; scope: string; resource: string }
type OAuthCode = OAuthGrant & { redirect_uri: string; code_challenge: string }

/**
 * The inserts below give values by position, so a new or moved column here means changing them as
 * well. Expiry, use and revocation are in milliseconds since the epoch, while created_at is ISO
 * text, which sorts by time.
 */
export const MCP_OAUTH_SCHEMA = `
  CREATE TABLE IF NOT EXISTS mcp_oauth_clients (
    client_id TEXT PRIMARY KEY, client_name TEXT, redirect_uris TEXT NOT NULL,
    token_endpoint_auth_method TEXT NOT NULL, created_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS mcp_oauth_codes (
    code_hash TEXT PRIMARY KEY, client_id TEXT NOT NULL, redirect_uri TEXT NOT NULL, code_challenge TEXT NOT NULL,
    scope TEXT NOT NULL, resource TEXT NOT NULL, user_id TEXT NOT NULL, expires_at INTEGER NOT NULL, used_at INTEGER
  );
  CREATE TABLE IF NOT EXISTS mcp_oauth_tokens (
    token_hash TEXT PRIMARY KEY, token_type TEXT NOT NULL, client_id TEXT NOT NULL, user_id TEXT NOT NULL,
    scope TEXT NOT NULL, resource TEXT NOT NULL, expires_at INTEGER NOT NULL, revoked_at INTEGER
  );`

/**
 * In seconds, as expires_in reports them: 5 minutes, 1 hour and 30 days (720 × 3600 = 2,592,000).
 */
export const LIFETIME_SECONDS = { code: 300, access: 3600, refresh: 720 * 3600 }

/**
 * 32 bytes give 43 characters, and the 18 of a client id give 24.
 */
export const randomText = (bytes = 32) => randomBytes(bytes).toString('base64url')
/** Clients without a token that are kept: any program on this machine can register as many as it likes. */
const MOST_IDLE_CLIENTS = 100

/**
 * Without a third argument, hash returns hex. Changing the algorithm or encoding would leave the
 * stored rows impossible to find.
 */
const hashOf = (secret: string) => hash('sha256', secret)
/**
 * Turns seconds into milliseconds to match Date.now(): an access token ends 3,600,000 ms from now.
 */
const endOf = (kind: keyof typeof LIFETIME_SECONDS) => Date.now() + LIFETIME_SECONDS[kind] * 1000

/** Clients, codes and tokens. Of a secret it keeps only the digest. */
export function createOAuthStore(database: SqliteDatabase) {
  return {
    async addClient(name: string | null, redirectUris: string[]) {
      const id = `quor_oauth_${randomText(18)}`
      const sql = "INSERT INTO mcp_oauth_clients VALUES (?, ?, ?, 'none', ?)"
      await database.run(sql, id, name, JSON.stringify(redirectUris), new Date().toISOString())
      // Sorts clients without a valid token from newest to oldest, skips the first 100 and deletes
      // the rest, so of 103 the oldest 3 go. SQLite wants a LIMIT before OFFSET, and -1 means no
      // limit. The rowid settles equal timestamps in favour of the later insert. A client still on
      // its way to its first token counts as idle.
      await database.run(
        `DELETE FROM mcp_oauth_clients WHERE client_id IN (
           SELECT client_id FROM mcp_oauth_clients WHERE client_id NOT IN (
             SELECT client_id FROM mcp_oauth_tokens WHERE revoked_at IS NULL AND expires_at > ?
           ) ORDER BY created_at DESC, rowid DESC LIMIT -1 OFFSET ?
         )`,
        Date.now(),
        MOST_IDLE_CLIENTS,
      )
      return id
    },

    async client(id: string) {
      const sql =
        'SELECT client_name AS name, redirect_uris AS uris FROM mcp_oauth_clients WHERE client_id = ?'
      const row = await database.get<{ name: string | null; uris: string }>(sql, id)
      return row && { name: row.name, redirectUris: JSON.parse(row.uris) as string[] }
    },

    async issueCode({ client_id, redirect_uri, code_challenge, scope, resource, user_id }: OAuthCode) {
      const code = `quor_code_${randomText()}`
      // In the order of the table's columns after code_hash. The final NULL in the statement is
      // used_at.
      const values = [client_id, redirect_uri, code_challenge, scope, resource, user_id, endOf('code')]
      await database.run(
        'INSERT INTO mcp_oauth_codes VALUES (?, ?, ?, ?, ?, ?, ?, ?, NULL)',
        hashOf(code),
        ...values,
      )
      return code
    },

    // A used code is still found here until it expires, so a caller must also get true from
    // useCode before it grants anything.
    code: (code: string) =>
      database.get<OAuthCode>(
        'SELECT * FROM mcp_oauth_codes WHERE code_hash = ? AND expires_at > ?',
        hashOf(code),
        Date.now(),
      ),

    /** True for the first who does. */
    async useCode(code: string) {
      // Check and mark are one statement, so of two simultaneous calls one changes a row and the
      // other changes none.
      const sql = 'UPDATE mcp_oauth_codes SET used_at = ? WHERE code_hash = ? AND used_at IS NULL'
      return (await database.run(sql, Date.now(), hashOf(code))).changes > 0
    },

    async issueToken(type: 'access' | 'refresh', { client_id, user_id, scope, resource }: OAuthGrant) {
      const token = `quor_${type}_${randomText()}`
      // The order differs from that of the codes: here user_id comes right after client_id.
      const values = [type, client_id, user_id, scope, resource, endOf(type)]
      await database.run(
        'INSERT INTO mcp_oauth_tokens VALUES (?, ?, ?, ?, ?, ?, ?, NULL)',
        hashOf(token),
        ...values,
      )
      return token
    },

    // The type is part of the search, so a refresh token cannot pass as an access token.
    token(type: 'access' | 'refresh', token: string) {
      const sql =
        'SELECT * FROM mcp_oauth_tokens WHERE token_hash = ? AND token_type = ? AND revoked_at IS NULL AND expires_at > ?'
      return database.get<OAuthGrant>(sql, hashOf(token), type, Date.now())
    },

    /** Ends what agents got through OAuth, and what they were about to get. */
    async revokeAll(account: string) {
      // Codes are deleted, but token rows stay and get revoked_at, which both token and the
      // clean-up in addClient test.
      await database.run('DELETE FROM mcp_oauth_codes WHERE user_id = ?', account)
      await database.run(
        'UPDATE mcp_oauth_tokens SET revoked_at = ? WHERE user_id = ? AND revoked_at IS NULL',
        Date.now(),
        account,
      )
    },
  }
}

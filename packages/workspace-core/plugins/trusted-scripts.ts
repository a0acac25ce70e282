import { hash } from 'node:crypto'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'

export type TrustedScripts = ReturnType<typeof openTrustedScripts>

export const TRUSTED_SCRIPTS_SCHEMA = 'CREATE TABLE IF NOT EXISTS trusted_scripts (digest TEXT PRIMARY KEY);'

/**
 * The scripts that the user has agreed to, by their digests. They stand outside of the projects, so that no file that
 * changes or arrives in one can speak for itself.
 */
export function openTrustedScripts(database: SqliteDatabase) {
  return {
    trust: async (script: Uint8Array) =>
      void (await database.run('INSERT OR IGNORE INTO trusted_scripts VALUES (?)', hash('sha256', script))),
    isTrusted: async (script: Uint8Array) =>
      Boolean(await database.get('SELECT 1 FROM trusted_scripts WHERE digest = ?', hash('sha256', script))),
  }
}

import { hash, randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export type State = ReturnType<typeof openState>

/** All that the service remembers, but for media files, which lie beside the database. */
export function openState(directory: string, seed?: string) {
  const db = new DatabaseSync(join(directory, 'cloud.sqlite'))
  db.exec(`
    PRAGMA journal_mode = WAL;
    PRAGMA foreign_keys = ON;
    CREATE TABLE IF NOT EXISTS settings (name TEXT PRIMARY KEY, value TEXT NOT NULL);
  `)
  const sql = db.createTagStore()

  function setting(name: string, value?: string) {
    if (value !== undefined)
      sql.run`INSERT INTO settings VALUES (${name}, ${value}) ON CONFLICT DO UPDATE SET value = excluded.value`
    return (sql.get`SELECT value FROM settings WHERE name = ${name}` as { value: string } | undefined)?.value
  }

  return {
    directory,
    /** Media are to look the same at every run. */
    seeded: seed !== undefined,
    sql,
    setting,
    /** Each subject lays out its own tables. */
    layOut: (schema: string) => db.exec(schema),
    /** Either all of `work` is stored, or nothing. It must not wait for anything. */
    atomically<T>(work: () => T): T {
      db.exec('BEGIN IMMEDIATE')
      try {
        const result = work()
        db.exec('COMMIT')
        return result
      } catch (error) {
        db.exec('ROLLBACK')
        throw error
      }
    },
    /** Forty hexadecimal digits that nobody can guess, or that the seed foretells. */
    secret() {
      if (seed === undefined) return randomBytes(20).toString('hex')
      const count = Number(setting('secrets') ?? 0) + 1
      setting('secrets', String(count))
      return digest(`${seed}:${count}`).slice(0, 40)
    },
    close: () => db.close(),
  }
}

export const digest = (content: string | Uint8Array) => hash('sha256', content)

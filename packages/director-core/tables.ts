import type { SqliteDatabase } from '#runtime-core/sqlite-database'

export const now = () => new Date().toISOString()

/**
 * Gives the database once a store's table is there. The first call sets it up and all share its outcome.
 * `laterColumns` are those that tables of early versions lack.
 */
export function withTable(db: SqliteDatabase, table: string, schema: string, laterColumns: string[] = []) {
  async function setUp() {
    await db.exec(schema)
    const present = await db.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
    for (const column of laterColumns)
      if (!present.some(({ name }) => column.startsWith(`${name} `)))
        await db.exec(`ALTER TABLE ${table} ADD COLUMN ${column}`)
    return db
  }
  let ready: Promise<SqliteDatabase> | undefined
  return () => (ready ??= setUp())
}

/** A row under the names of its record: `node_id` as `nodeId`, and without what is empty. */
export const camelCased = (row: Record<string, unknown>) =>
  Object.fromEntries(
    Object.entries(row)
      .filter(([, value]) => value !== null && value !== '')
      .map(([column, value]) => [
        column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase()),
        value,
      ]),
  )

export const parsedOr = (text: unknown, empty: unknown): unknown => (text ? JSON.parse(String(text)) : empty)

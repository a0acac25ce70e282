import type { SqliteDatabase } from '#runtime-core/sqlite-database'

/** None where there is no such table. */
export async function tableColumns(db: SqliteDatabase, table: string) {
  const rows = await db.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table)
  return rows.map(({ name }) => name)
}

/** The index of files had no such column before contents became blobs. */
export async function ensureWorkspaceBlobColumn(db: SqliteDatabase) {
  const columns = await tableColumns(db, 'workspace_files')
  if (!columns.length || columns.includes('blob')) return { added: false }
  try {
    await db.exec('ALTER TABLE workspace_files ADD COLUMN blob TEXT')
    return { added: true }
  } catch (error) {
    if (/duplicate column name/i.test(String(error))) return { added: true, raced: true }
    throw error
  }
}

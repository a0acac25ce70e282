// i18n-ignore-file: for the operator who moves a database
import { failure } from '#contracts/errors'
import type { SqliteDatabase } from '#runtime-core/sqlite-database'
import { tableColumns } from '#workspace-core/table-columns'

/** Before there were projects, files and state belonged to a user alone: "legacy". With projects they are "scoped". */
export type ProjectLayout = {
  /**
   * "fresh" means that there is no index of files yet, "mixed" that just one of the two tables has
   * projects.
   */
  layout: 'fresh' | 'legacy' | 'mixed' | 'scoped'
  /** Whether the table has, or will have, the form with projects. */
  filesScoped: boolean
  stateScoped: boolean
}

export const DEFAULT_PROJECT_NAME = '默认项目'

const OWNER = 'user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE'
/**
 * Both forms share these columns, so they differ only in `project_id` and the key. Rows are copied
 * by position: a column added or moved here needs the same change in `rebuildFiles`, and one in
 * STATE needs it in STATE_VALUES.
 */
const FILE = `path TEXT NOT NULL, mime TEXT NOT NULL, bytes BLOB, revision TEXT NOT NULL, updated_at TEXT NOT NULL,
  storage TEXT NOT NULL DEFAULT 'disk', size INTEGER NOT NULL DEFAULT 0, blob TEXT`
const STATE = `workspace TEXT NOT NULL DEFAULT '{}', assets TEXT NOT NULL DEFAULT '[]',
  canvas_files TEXT NOT NULL DEFAULT '{}', updated_at TEXT NOT NULL`

/**
 * In the scoped forms `project_id` comes right after `user_id`, where the copying statements put
 * 'default'.
 */
const forms = {
  workspace_files: {
    legacy: `(${OWNER}, ${FILE}, PRIMARY KEY (user_id, path))`,
    scoped: `(${OWNER}, project_id TEXT NOT NULL, ${FILE}, PRIMARY KEY (user_id, project_id, path))`,
  },
  workspace_state: {
    legacy: `(${OWNER}, ${STATE}, PRIMARY KEY (user_id))`,
    scoped: `(${OWNER}, project_id TEXT NOT NULL, ${STATE}, PRIMARY KEY (user_id, project_id))`,
  },
}
type Table = keyof typeof forms
type Form = 'legacy' | 'scoped'

/**
 * The migration program inserts into this table by position too. A user can't have two projects of
 * one name.
 */
const PROJECTS_TABLE_DDL = `CREATE TABLE IF NOT EXISTS projects (${OWNER}, id TEXT NOT NULL, name TEXT NOT NULL,
  created_at TEXT NOT NULL, last_opened_at TEXT, PRIMARY KEY (user_id, id), UNIQUE (user_id, name))`

const ensureProjectsSchema = (db: SqliteDatabase) => db.exec(PROJECTS_TABLE_DDL)
export const dropProjectsTable = (db: SqliteDatabase) => db.exec('DROP TABLE IF EXISTS projects')

/**
 * `project_id` decides. A missing state table counts as not scoped: beside a scoped index it gives
 * "mixed", beside a legacy one "legacy".
 */
export async function detectProjectLayout(db: SqliteDatabase): Promise<ProjectLayout> {
  if (!(await formOf(db, 'workspace_files'))) return { layout: 'fresh', filesScoped: true, stateScoped: true }
  const filesScoped = (await formOf(db, 'workspace_files')) === 'scoped'
  const stateScoped = (await formOf(db, 'workspace_state')) === 'scoped'
  const layout = filesScoped !== stateScoped ? 'mixed' : filesScoped ? 'scoped' : 'legacy'
  return { layout, filesScoped, stateScoped }
}

/** Makes the index of files, or rebuilds one from the time when every content lay in its row. */
async function ensureWorkspaceSchema(db: SqliteDatabase) {
  // Read before the table is made, so that an empty list still tells below that there was none.
  const columns = await tableColumns(db, 'workspace_files')
  if (!columns.length) await create(db, 'workspace_files', 'legacy')
  // An index whose `bytes` may not be null can't hold a row with its content on disk, so it is
  // rebuilt even if it has the newer columns. The column's name is quoted because NOTNULL is an
  // operator in SQLite.
  const needsBytes = "SELECT 1 FROM pragma_table_info('workspace_files') WHERE name = 'bytes' AND \"notnull\""
  const current = columns.includes('storage') && columns.includes('size') && !(await db.get(needsBytes))
  // A scoped index is left alone. A missing `blob` column is no reason to rebuild here; the step
  // to the scoped form fills it with NULL.
  if (!columns.length || columns.includes('project_id') || current)
    return { created: !columns.length, upgraded: false }
  return { created: false, upgraded: true, rows: await rebuildFiles(db, 'legacy') }
}

async function ensureWorkspaceStateSchema(db: SqliteDatabase) {
  const form = await formOf(db, 'workspace_state')
  if (!form) await create(db, 'workspace_state', 'scoped')
  if (form !== 'legacy') return { created: !form, upgraded: false, rows: 0 }
  // SQLite lets a text primary key be null, but the new form doesn't. Counting first gives a clear
  // message in place of a failed constraint.
  const ownerless = await countRows(db, 'workspace_state WHERE user_id IS NULL')
  if (ownerless)
    throw failure(`workspace_state 里有 ${ownerless} 行 user_id 为空，无法归入任何账号，请先人工确认`, 500)
  const rows = await rebuild(db, 'workspace_state', 'scoped', `user_id, 'default', ${STATE_VALUES}`)
  return { created: false, upgraded: true, rows }
}

/** Completes the tables of whichever layout the database has; it never leaves the legacy one by itself. */
export async function ensureProjectDimension(db: SqliteDatabase) {
  const found = await detectProjectLayout(db)
  const before = found.layout
  // Returns before a table of projects is made. To leave this layout, `addProjectDimension` must
  // run first, as the migration program does.
  if (before === 'legacy') {
    await create(db, 'workspace_state', 'legacy')
    return { ...found, before }
  }
  if (before === 'fresh') await create(db, 'workspace_files', 'scoped')
  await ensureProjectsSchema(db)
  const { created, upgraded, rows } = await ensureWorkspaceStateSchema(db)
  // Looks again, since the steps above may have changed the layout; `before` keeps what was found
  // at the start.
  return {
    ...(await detectProjectLayout(db)),
    before,
    stateCreated: created,
    stateUpgraded: upgraded,
    stateRows: rows,
  }
}

/** Every file becomes one of the default project. */
export async function addProjectDimension(db: SqliteDatabase) {
  // Two steps: an early index first gets the present legacy form, then the scoped one. If it is
  // scoped already, neither changes it and `rows` is 0, so a repeated run does no harm.
  const legacyUpgrade = await ensureWorkspaceSchema(db)
  const upgraded = (await formOf(db, 'workspace_files')) === 'legacy'
  return { upgraded, rows: upgraded ? await rebuildFiles(db, 'scoped') : 0, legacyUpgrade }
}

export async function revertWorkspaceSchema(db: SqliteDatabase) {
  if ((await formOf(db, 'workspace_files')) !== 'scoped') return { reverted: false, rows: 0 }
  // The legacy key is user and path alone, so a path in two projects would break the copying; this
  // names the paths before anything is changed.
  await assertPathsDistinct(db, '回退后的表存不下')
  return { reverted: true, rows: await rebuildFiles(db, 'legacy') }
}

/** Only the default project's state has a place in the legacy form. */
export async function revertWorkspaceStateSchema(db: SqliteDatabase) {
  if ((await formOf(db, 'workspace_state')) !== 'scoped')
    return { reverted: false, rows: 0, kept: 0, dropped: 0 }
  const rows = await countRows(db, 'workspace_state')
  // Of 3 states with one in the default project, 1 is kept and 2 are dropped.
  const kept = await rebuild(
    db,
    'workspace_state',
    'legacy',
    `user_id, ${STATE_VALUES}`,
    "project_id = 'default'",
  )
  return { reverted: true, rows, kept, dropped: rows - kept }
}

/** Without projects, a path can be there only once. */
export async function assertPathsDistinct(db: SqliteDatabase, consequence: string) {
  // Groups by user and path. If blob.txt is in "default" and "p2", it comes back once with
  // `projects` 2.
  const shared = await db.all<{ user: string; path: string; projects: number }>(
    'SELECT user_id AS user, path, count(*) AS projects FROM workspace_files GROUP BY 1, 2 HAVING projects > 1',
  )
  if (!shared.length) return
  // The heading gives the full number; only the first 20 are listed.
  const lines = shared
    .slice(0, 20)
    .map(({ user, path, projects }) => `  ${user} ${path}（${projects} 个项目里都有）`)
  throw new Error(
    [`有 ${shared.length} 个路径在多个项目里同名，${consequence}，已停止：`, ...lines].join('\n'),
  )
}

/** What stands for the columns that an early index lacks. */
export function contentColumns(columns: string[]) {
  // These are pieces of SQL, not values. Without a `storage` column, or with null in it, the
  // content counts as lying in its row, and without a `size` the length of `bytes` is taken, or 0
  // for null.
  return {
    storage: columns.includes('storage') ? "coalesce(storage, 'db')" : "'db'",
    size: columns.includes('size') ? 'size' : 'coalesce(length(bytes), 0)',
    blob: columns.includes('blob') ? 'blob' : 'NULL',
  }
}

/**
 * `source` goes into the statement as it stands and may carry a WHERE, so it must be text from the
 * code itself. A count gives one row even for an empty table, hence the `!`.
 */
export async function countRows(db: SqliteDatabase, source: string) {
  return (await db.get<{ rows: number }>(`SELECT count(*) AS rows FROM ${source}`))!.rows
}

/** The desktop's own form allows a state without a time. */
const STATE_VALUES = "workspace, assets, canvas_files, coalesce(updated_at, '')"

async function formOf(db: SqliteDatabase, table: Table): Promise<Form | undefined> {
  const columns = await tableColumns(db, table)
  if (!columns.length) return undefined
  return columns.includes('project_id') ? 'scoped' : 'legacy'
}

/**
 * A table that exists is left as it is, even in the other form; callers look at the form first.
 */
const create = (db: SqliteDatabase, table: Table, form: Form) =>
  db.exec(`CREATE TABLE IF NOT EXISTS ${table} ${forms[table][form]}`)

async function rebuildFiles(db: SqliteDatabase, form: Form) {
  const { storage, size, blob } = contentColumns(await tableColumns(db, 'workspace_files'))
  // Gives every row to the default project, whatever it had before, so the scoped form is only
  // asked for when the index is legacy. For the legacy form the project is simply left out.
  const key = form === 'scoped' ? "user_id, 'default'" : 'user_id'
  const values = `${key}, path, mime, bytes, revision, updated_at, ${storage}, ${size}, ${blob}`
  return rebuild(db, 'workspace_files', form, values)
}

/** One transaction, so a failure leaves the old table. Gives the number of rows in the new one. */
function rebuild(db: SqliteDatabase, table: Table, form: Form, values: string, condition = 'true') {
  return db.transaction(async () => {
    // The old table is dropped only after its rows are copied, and must be gone before the new one
    // can take its name. Rows that fail `condition` are lost with it.
    await db.exec(`
      CREATE TABLE ${table}_upgrade ${forms[table][form]};
      INSERT INTO ${table}_upgrade SELECT ${values} FROM ${table} WHERE ${condition};
      DROP TABLE ${table};
      ALTER TABLE ${table}_upgrade RENAME TO ${table}`)
    return countRows(db, table)
  })
}

/*
 * Opens the desktop's SQLite database, brings its tables up to date and manages the projects in
 * it. The constructor is private because open() must finish its ordered steps before queries can
 * rely on the tables. A project's own row is joined with its account binding, if it has one; from
 * the joined row the class decides whether the project is visible now and which name it shows.
 * Checking a name and writing it share a transaction, so the two belong together.
 */
import { hash } from 'node:crypto'
import { mkdir, readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import type { Project } from '#contracts/api/projects'
import { failure } from '#contracts/errors'
import { isDamagedDatabase } from '#runtime-core/damaged-database'
import { DEFAULT_PROJECT_ID } from '#runtime-core/http/request-project'
import { LOCAL_USER } from '#runtime-core/local-user'
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import { t, translate } from '#runtime-core/translation'
import { mediaRoot } from '#workspace-core/media-root'
import { cleanProjectName } from '#workspace-core/projects'
import { ensureWorkspaceBlobColumn, tableColumns } from '#workspace-core/table-columns'
import { DESKTOP_SCHEMA } from './desktop-schema.ts'
import { addMissingColumns, upgradeData } from './upgrade-database.ts'

export const DATABASE_FILE = 'desktop.sqlite'

/** Moves a database from before there were projects. */
export const MIGRATION_COMMAND = 'node tools/migrate-projects/main.ts'

/**
 * A row of the join below. A null account means a local project; account_name is null when the
 * binding has no name, and removed is 0 or 1 because `->>` turns a JSON boolean into a number.
 */
type ProjectRow = {
  id: string
  name: string
  created_at: string
  last_opened_at: string | null
  account: string | null
  account_name: string | null
  removed: number
}

/**
 * Ends in an open WHERE clause, so callers can append `AND ...` or `ORDER BY ...`. The LEFT JOIN
 * keeps projects without a binding.
 */
const PROJECTS = `
  SELECT id, name, created_at, last_opened_at, account, base ->> 'name' AS account_name,
    coalesce(base ->> 'removed', 0) AS removed
  FROM projects LEFT JOIN desktop_sync ON project_id = id WHERE user_id = 'local'`

/** What the first project is called until the user names it. Stored without a name, it keeps none from others. */
const FIRST_NAME = '项目'

/** The desktop database and its list of projects. */
export class LocalStore extends SqliteDatabase {
  readonly directory: string
  /** The signed-in account's key, empty without one. The host keeps it up to date. */
  activeAccount = ''

  private constructor(directory: string) {
    super(join(directory, DATABASE_FILE))
    this.directory = directory
  }

  static async open(directory: string) {
    await mkdir(directory, { recursive: true, mode: 0o700 })
    const store = new LocalStore(directory)
    try {
      // Has to come before the schema: once that has created tables, a new database can't be told
      // from one in use.
      if (!(await store.get('SELECT 1 FROM sqlite_master'))) await keepFilesOfLostDatabase()
      await assertProjectLayout(store, directory)
      await ensureWorkspaceBlobColumn(store)
      // CREATE TABLE IF NOT EXISTS leaves an existing table as it is, so columns have to be there
      // before the schema builds indexes on them, such as the one on desktop_trash.disk_path.
      await addMissingColumns(store)
      await store.exec(DESKTOP_SCHEMA)
      await upgradeData(store)
      // Runs at every start; OR IGNORE keeps an existing row, and with it a name the user has
      // given.
      const project = "INSERT OR IGNORE INTO projects VALUES ('local', ?, ?, datetime('now'), NULL)"
      await store.run(project, DEFAULT_PROJECT_ID, '')
      // A new random id is offered at each opening, but the first one stored stays.
      await store.run("INSERT OR IGNORE INTO desktop_meta VALUES ('device', ?)", crypto.randomUUID())
      return store
    } catch (error) {
      // The caller gets no store when opening fails, so nobody else could close this connection.
      await store.close()
      throw isDamagedDatabase(error)
        ? failure(t`数据库文件已损坏：${join(directory, DATABASE_FILE)}`, 500, { cause: error })
        : error
    }
  }

  async project(id = DEFAULT_PROJECT_ID): Promise<Project> {
    const row = await this.get<ProjectRow>(`${PROJECTS} AND id = ?`, id)
    if (row && !this.#isListed(row)) throw failure('账号项目不存在', 404)
    if (!row) throw failure('这个项目已经不在了，请回到首页重新选择项目', 404)
    return inReadersLanguage(recordOf(row))
  }

  /** Oldest first. The default project shows up once it holds a file. */
  async projects(): Promise<Project[]> {
    const rows = await this.all<ProjectRow>(`${PROJECTS} ORDER BY created_at`)
    // Folders and the provider settings don't count as content. A state row does if one of its
    // three columns differs from its empty value, even when there are no files.
    const defaultIsEmpty = !(await this.get(
      `SELECT 1 FROM workspace_files WHERE user_id = 'local' AND project_id = ?
         AND mime <> 'inode/directory' AND lower(path) <> 'settings/providers.json'
       UNION ALL SELECT 1 FROM workspace_state WHERE user_id = 'local' AND project_id = ?
         AND (workspace <> '{}' OR assets <> '[]' OR canvas_files <> '{}') LIMIT 1`,
      DEFAULT_PROJECT_ID,
      DEFAULT_PROJECT_ID,
    ))
    return rows
      .filter(row => this.#isListed(row) && !(defaultIsEmpty && row.id === DEFAULT_PROJECT_ID))
      .map(recordOf)
      .map(inReadersLanguage)
  }

  async createProject(value: unknown, id: string = crypto.randomUUID()) {
    const name = cleanProjectName(value)
    return this.transaction(async () => {
      // Must precede the INSERT: a hidden project may still hold the name in the table, where
      // names are unique.
      await this.#claimName(name, id)
      const sql = 'INSERT INTO projects VALUES (?, ?, ?, ?, NULL)'
      await this.run(sql, LOCAL_USER, id, name, new Date().toISOString())
      return this.project(id)
    })
  }

  async renameProject(id: string, value: unknown) {
    const name = cleanProjectName(value)
    return this.transaction(async () => {
      // An unknown or hidden project ends here with a 404, before another one has to give up its
      // name. The source then decides where the name goes: into the binding for an account
      // project, into projects for a local one.
      const { source } = await this.project(id)
      await this.#claimName(name, id)
      const sql =
        source === 'account'
          ? "UPDATE desktop_sync SET base = json_set(base, '$.name', ?) WHERE project_id = ?"
          : "UPDATE projects SET name = ? WHERE user_id = 'local' AND id = ?"
      await this.run(sql, name, id)
      return this.project(id)
    })
  }

  async openProject(id: string) {
    const sql = "UPDATE projects SET last_opened_at = ? WHERE user_id = 'local' AND id = ?"
    // An unknown id changes no row, and project() then reports it with a 404.
    await this.run(sql, new Date().toISOString(), id)
    return this.project(id)
  }

  /** The id of the one that the window had open last, whatever it shows now. */
  async lastOpenedProject() {
    // Reads further than the newest row because that one may belong to an account that is signed
    // out. ISO timestamps in UTC sort as text in order of time.
    const rows = await this.all<ProjectRow>(
      `${PROJECTS} AND last_opened_at IS NOT NULL ORDER BY last_opened_at DESC`,
    )
    return rows.find(row => this.#isListed(row))?.id ?? DEFAULT_PROJECT_ID
  }

  /** The project into which a trashed file returns; one that is gone comes back under its old id. */
  async ensureTrashProject(id: string, account: string): Promise<Project> {
    return this.transaction(async () => {
      if (account && account !== this.activeAccount) throw failure('账号已切换，回收站恢复已停止', 409)
      const sql =
        "SELECT account, coalesce(base ->> 'removed', 0) AS removed FROM desktop_sync WHERE project_id = ?"
      const binding = await this.get<{ account: string; removed: number }>(sql, id)
      const exists = await this.get("SELECT 1 FROM projects WHERE user_id = 'local' AND id = ?", id)
      // With a binding, its account must equal the file's. Without one, an existing project is
      // local and accepts only files with an empty account; if it doesn't exist either, nothing
      // conflicts and it is created below.
      if (binding ? binding.account !== account : exists && account)
        throw failure('恢复项目的归属已变化，原文件和回收站记录已保留', 409)
      if (binding?.removed) throw failure('原账号项目已移除，回收站记录已保留', 409)
      if (exists) return this.project(id)

      const name = await this.#freeName(['恢复项目', id.slice(0, 8)].join('-'))
      // The binding goes in before the project, so that createProject() already returns it as an
      // account project. If a binding outlived its project, the conflict clause updates the name
      // and keeps its sync_id.
      if (account)
        await this.run(
          `INSERT INTO desktop_sync VALUES (?, ?, ?, json_object('name', ?))
           ON CONFLICT DO UPDATE SET base = json_set(base, '$.name', excluded.base ->> 'name')`,
          id,
          account,
          crypto.randomUUID(),
          name,
        )
      // This enters transaction() a second time from within, so that method has to allow nesting.
      return this.createProject(name, id)
    })
  }

  /** A name to show for any project, also for one that is gone. */
  async projectLabel(id: string) {
    const row = await this.get<ProjectRow>(`${PROJECTS} AND id = ?`, id)
    return row ? inReadersLanguage(recordOf(row)).name : [translate(FIRST_NAME), id.slice(0, 8)].join('-')
  }

  /** What an early version kept for a project. Canvases have always been files on the desktop. */
  async workspaceForUser(project = DEFAULT_PROJECT_ID) {
    const row = await this.get<{ workspace: string; assets: string; updated_at: string | null }>(
      'SELECT workspace, assets, updated_at FROM workspace_state WHERE user_id = ? AND project_id = ?',
      LOCAL_USER,
      project,
    )
    // Without a row this is null, and the revision is then the hash of the text `null`, so it
    // stays the same between calls.
    const workspace: unknown = JSON.parse(row?.workspace ?? 'null')
    return {
      workspace,
      assets: JSON.parse(row?.assets ?? '[]') as unknown[],
      canvasFiles: {},
      updatedAt: row?.updated_at ?? null,
      workspaceRevision: hash('sha256', JSON.stringify(workspace)),
    }
  }

  /** Refuses a name that the list shows. The table has each only once, so what the list hides gives it up. */
  async #claimName(name: string, own: string) {
    // Compares displayed names, so an unnamed default project blocks its translated name while it
    // is listed.
    const others = (await this.projects()).filter(({ id }) => id !== own)
    if (others.some(other => other.name === name)) throw failure('已有同名项目', 409)
    const holder = "SELECT id FROM projects WHERE user_id = 'local' AND name = ? AND id <> ?"
    // Whoever still holds the name in the table is hidden or shown under its account name. The
    // order matters: this saves the name in a binding that has none, and the next statement takes
    // it from the table, after which the holder query would find nobody.
    await this.run(
      `UPDATE desktop_sync SET base = json_set(base, '$.name', ?)
       WHERE coalesce(base ->> 'name', '') = '' AND project_id = (${holder})`,
      name,
      name,
      own,
    )
    // Falls back to the id, which no other project has; the default project gets the empty name
    // and is shown by its translated one.
    await this.run(
      `UPDATE projects SET name = iif(id = ?, '', id) WHERE user_id = 'local' AND id = (${holder})`,
      DEFAULT_PROJECT_ID,
      name,
      own,
    )
  }

  #isListed({ account, removed }: ProjectRow) {
    return account === null || (account === this.activeAccount && !removed)
  }

  async #freeName(name: string) {
    const rows = await this.all<ProjectRow>(PROJECTS)
    // Hidden projects and both names of a project count as taken. If `x` and `x-2` are in use, the
    // result is `x-3`.
    const taken = new Set(rows.flatMap(row => [row.name, row.account_name]))
    let free = name
    for (let number = 2; taken.has(free); number++) free = `${name}-${number}`
    return free
  }
}

/**
 * An empty account name falls back to the stored one, which is why this uses `||` and not `??`.
 */
function recordOf({ id, name, created_at, last_opened_at, account, account_name }: ProjectRow): Project {
  return {
    id,
    name: account_name || name,
    source: account === null ? 'local' : 'account',
    createdAt: created_at,
    lastOpenedAt: last_opened_at,
  }
}

function inReadersLanguage(project: Project) {
  // Translated on reading and not saved, so the name follows the reader's language.
  return project.name ? project : { ...project, name: translate(FIRST_NAME) }
}

/** In a database from before projects, or one that is halfway, the sweep would take every file for a leftover. */
async function assertProjectLayout(store: LocalStore, directory: string) {
  for (const table of ['workspace_files', 'workspace_state']) {
    const columns = await tableColumns(store, table)
    // No columns means that the table doesn't exist yet, as in a new database, and there is
    // nothing to migrate.
    if (!columns.length || columns.includes('project_id')) continue
    const command = `${MIGRATION_COMMAND} "${directory}" --apply`
    throw failure(t`工作区还没有迁移到多项目，请先运行 ${command}`, 409)
  }
}

/** Project files that a new database doesn't name are somebody's work, which a clean-up would take for leftovers. */
async function keepFilesOfLostDatabase() {
  const root = mediaRoot()
  // A missing or unreadable folder counts as empty, so a first start moves nothing.
  if (!(await readdir(root).catch(() => [])).length) return
  // Gives a name like `projects-2024-05-06T07-08-09`; the colons are replaced because Windows
  // doesn't allow them in file names.
  const kept = [root, new Date().toISOString().slice(0, 19).replaceAll(':', '-')].join('-')
  // If this fails, open() fails before creating tables, so the next start still sees an empty
  // database and tries again.
  await rename(root, kept)
  console.warn('[workspace] Files without a database are kept in', kept)
}

/*
 * Command line program that moves a database and its files between one folder per user and one
 * folder per project, or only reports on them. Each direction first copies and compares all files,
 * then changes tables, and removes the sources in a second pass, so a stopped run can be repeated.
 * The process lock is taken before the database is opened, and a report follows each run that
 * didn't fail.
 */
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { DATABASE_FILE, MIGRATION_COMMAND } from '#adapters/store/local-store'
import { messageOf } from '#contracts/errors'
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import { holdProcessLock } from '#shell/process-lock'
import { copyProjectLayout, type LayoutCopyOptions, pruneEmptyDirectories } from './copy-layout.ts'
import { layoutAdvice, projectLayoutReport } from './layout-report.ts'
import {
  addProjectDimension,
  DEFAULT_PROJECT_NAME,
  dropProjectsTable,
  ensureProjectDimension,
  revertWorkspaceSchema,
  revertWorkspaceStateSchema,
} from './table-forms.ts'

const USAGE = `${MIGRATION_COMMAND} <data directory> [--apply | --rollback] [--allow-missing]

Without an option it only reports, and lists the rows whose bytes are gone.
  --apply          moves a database from before projects, and its files, into the default project
  --rollback       moves all files back into one folder; projects, tags and the names of assets are lost
  --allow-missing  goes on although some rows have no bytes`

// In both directions the tables keep the app from starting for as long as a file isn't where it would look.

async function apply(database: SqliteDatabase, options: LayoutCopyOptions) {
  await copyProjectLayout(database, { ...options, copyOnly: true })
  // Files, state and the default project change together: a failure in between leaves none of them
  // half done.
  await database.transaction(async () => {
    await addProjectDimension(database)
    await ensureProjectDimension(database)
    // On a repeated run the default project is there already, and IGNORE keeps it as it is.
    const sql = "INSERT OR IGNORE INTO projects SELECT id, 'default', ?, ?, NULL FROM users"
    await database.run(sql, DEFAULT_PROJECT_NAME, new Date().toISOString())
  })
  // The second pass finds each copy in place, compares it again and only then removes the source.
  await pruneEmptyDirectories((await copyProjectLayout(database, options)).directories)
}

async function rollBack(database: SqliteDatabase, given: LayoutCopyOptions) {
  const options = { ...given, direction: 'rollback' } as const
  await copyProjectLayout(database, { ...options, copyOnly: true })
  // State goes back first, so the layout counts as "mixed" while sources are removed. The index of
  // files must keep its `project_id` until then, because the second pass works out the sources
  // from it.
  await revertWorkspaceStateSchema(database)
  await pruneEmptyDirectories((await copyProjectLayout(database, options)).directories)
  await database.transaction(async () => {
    await revertWorkspaceSchema(database)
    await dropProjectsTable(database)
  })
}

async function main() {
  const flag = { type: 'boolean' } as const
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: { apply: flag, rollback: flag, 'allow-missing': flag },
  })
  if (positionals.length !== 1 || (values.apply && values.rollback)) throw new Error(USAGE)
  const directory = resolve(positionals[0]!)
  const file = join(directory, DATABASE_FILE)
  if (!existsSync(file)) throw new Error(`There is no ${file}`)
  // Ends the run before the database is opened or a file is moved.
  if (!holdProcessLock(join(directory, 'instance.lock'))) throw new Error('Close Quorvex first.')

  const database = new SqliteDatabase(file)
  try {
    const options = { root: join(directory, 'projects'), allowMissing: values['allow-missing'] }
    if (values.apply) await apply(database, options)
    if (values.rollback) await rollBack(database, options)
    const report = await projectLayoutReport(database, options)
    // `lost` holds whole rows, which are listed one by one below the table of figures.
    const { lost, ...figures } = report
    console.table(figures)
    for (const { user, project, path } of lost) console.log(`No bytes: ${user} ${project} ${path}`)
    console.log(layoutAdvice(report) ?? '')
  } finally {
    await database.close()
  }
}

await main().catch(error => {
  console.error(messageOf(error))
  // Unlike process.exit(), this lets pending output be written first.
  process.exitCode = 1
})

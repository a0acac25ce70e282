/*
 * Runs the migration program as a child process on a small database in a temporary folder, then
 * looks at the files and tables that it leaves. One test goes to the layout with projects and back
 * and kills the program at chosen moments, to show that the next run finishes the work. The other
 * gives it files that it must refuse to move and checks that those on disk stay as they were.
 */
import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setImmediate } from 'node:timers/promises'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LocalStore } from '#adapters/store/local-store'
import { openDesktopFiles } from '#adapters/workspace/workspace-files'

const PROGRAM = join(import.meta.dirname, 'main.ts')
const BLOB = 'ab'.repeat(32)
/**
 * Even numbers give "whole/0.txt", odd ones "loose/deep/1.txt". Only "whole" has a row for its
 * folder, so it moves as one tree, while the loose files move one by one. Each file holds its own
 * path as text, so a mix-up shows.
 */
const PATHS = Array.from({ length: 60 }, (_, at) => `${['whole', 'loose/deep'][at % 2]}/${at}.txt`)
let directory: string

const onDisk = (path: string) => join(directory, 'projects/local', path)
const migrate = (...options: string[]) =>
  promisify(execFile)(process.execPath, [PROGRAM, directory, ...options])
/**
 * Maps each file's path to its text. Folders are left out, and the second pattern is for names
 * that begin with a dot.
 */
const disk = () => {
  const paths = globSync(['**', '**/.*'], { cwd: onDisk('') }).filter(path => statSync(onDisk(path)).isFile())
  return Object.fromEntries(paths.map(path => [path, readFileSync(onDisk(path), 'utf8')]))
}
function put(path: string, text: string) {
  mkdirSync(dirname(onDisk(path)), { recursive: true })
  writeFileSync(onDisk(path), text)
}
function query(sql: string) {
  // `using` closes the database on return, before the program or the store opens it.
  using database = new DatabaseSync(join(directory, 'desktop.sqlite'))
  return database.prepare(sql).all()
}

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'quor-layout-'))
  vi.stubEnv('KVT_MEDIA_ROOT', join(directory, 'projects'))
  using database = new DatabaseSync(join(directory, 'desktop.sqlite'))
  database.exec(`
    CREATE TABLE users (id TEXT PRIMARY KEY);
    CREATE TABLE workspace_files (user_id TEXT NOT NULL, path TEXT NOT NULL, mime TEXT NOT NULL, bytes BLOB,
      revision TEXT NOT NULL, updated_at TEXT NOT NULL, storage TEXT, size INTEGER, blob TEXT, PRIMARY KEY (user_id, path));
    CREATE TABLE workspace_state (user_id TEXT PRIMARY KEY, workspace, assets, canvas_files, updated_at);
    INSERT INTO users VALUES ('local');
    INSERT INTO workspace_state VALUES ('local', '{"a":1}', '[]', '{}', '2024');
    INSERT INTO workspace_files VALUES ('local', 'whole', 'inode/directory', NULL, 'r', '', 'disk', 0, NULL),
      ('local', 'blob.txt', 'text/plain', NULL, 'r', '', 'blob', 8, '${BLOB}'),
      ('local', 'row.txt', 'text/plain', CAST('row.txt' AS BLOB), 'r', '', 'db', 7, NULL),
      ${PATHS.map(path => `('local', '${path}', 'text/plain', NULL, 'r', '', 'disk', ${path.length}, NULL)`).join()}`)
  for (const path of PATHS) put(path, path)
  put(`_blobs/${BLOB}`, 'blob.txt')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(directory, { recursive: true })
})

/**
 * Looks for the moment between turns of the event loop, and gives up when the child ends by
 * itself. The kill may land somewhat later than the moment, so the tests can't rely on an exact
 * state. `closed` is set up first so that the event can't be missed.
 */
async function killWhen(option: string, moment: () => boolean) {
  const child = spawn(process.execPath, [PROGRAM, directory, option], { stdio: 'ignore' })
  const closed = once(child, 'close')
  while (!moment() && child.exitCode === null) await setImmediate()
  child.kill('SIGKILL')
  await closed
}

test('a database from before projects goes there and back, killed on both ways', async () => {
  const before = disk()
  await expect(LocalStore.open(directory)).rejects.toThrow('工作区还没有迁移到多项目')
  // The new folder appears while files are being copied, before the tables change.
  await killWhen('--apply', () => existsSync(onDisk('default')))
  // The old folder goes only in the second pass, when the tables have their new form.
  await killWhen('--apply', () => !existsSync(onDisk('whole')))
  // 61 are the 60 files and the row of the folder "whole"; the blob and the content in its row are
  // counted elsewhere.
  expect((await migrate('--apply')).stdout).toMatch(/layout\W+scoped[^]*atNewOnly\W+61\b/)

  const store = await LocalStore.open(directory)
  const files = openDesktopFiles(store)
  for (const path of [...PATHS, 'blob.txt', 'row.txt'])
    expect(String((await files.read(path)).bytes)).toBe(path)
  expect(await store.workspaceForUser()).toMatchObject({ workspace: { a: 1 } })
  await files.upsert('later/empty', 'inode/directory', Buffer.alloc(0))
  await store.close()

  // Here the state is back in its legacy form and the index of files is not.
  await killWhen('--rollback', () => !existsSync(onDisk('default/whole')))
  await migrate('--rollback')
  const after = disk()
  // Allows additional files; the next line says which: one text more than before, that of row.txt,
  // which began in its row.
  expect(after).toMatchObject(before)
  expect(Object.values(after).sort()).toEqual([...Object.values(before), 'row.txt'].sort())
  expect(query('SELECT * FROM workspace_state')).toMatchObject([{ user_id: 'local', workspace: '{"a":1}' }])
  // AND binds before OR: this finds a table of projects, or an index of files that still has its
  // project column.
  expect(
    query(
      "SELECT 1 FROM sqlite_master WHERE name = 'projects' OR name = 'workspace_files' AND sql LIKE '%project_id%'",
    ),
  ).toEqual([])
})

test('nothing is removed while a file is missing, differs from its copy, or has no place of its own', async () => {
  // New copies may appear, but each file from before must still be there with the same text.
  const refuses = async (words: string, ...options: string[]) => {
    const before = disk()
    await expect(migrate(...options)).rejects.toThrow(words)
    expect(disk()).toMatchObject(before)
  }
  rmSync(onDisk('loose/deep/1.txt'))
  await refuses('有 1 行的字节在两个布局里都找不到', '--apply')
  // Both texts have 16 characters, so the size alone can't tell them apart.
  put('default/loose/deep/3.txt', 'loose/deep/X.txt')
  await refuses('内容校验不一致', '--apply', '--allow-missing')
  rmSync(onDisk('default/loose/deep/3.txt'))
  expect((await migrate('--apply', '--allow-missing')).stdout).toContain(
    'No bytes: local default loose/deep/1.txt',
  )
  // The same path in a second project has no place in a layout without projects.
  query(
    "INSERT INTO workspace_files SELECT user_id, 'p2', path, mime, bytes, revision, '', storage, size, blob FROM workspace_files WHERE path = 'blob.txt'",
  )
  await refuses('local blob.txt（2 个项目里都有）', '--rollback', '--allow-missing')
})

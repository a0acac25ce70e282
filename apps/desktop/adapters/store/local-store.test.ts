/*
 * Exercises LocalStore on a real SQLite file in a temporary directory made for each test. Account
 * bindings and workspace files are inserted with raw SQL, so those helpers depend on the schema's
 * columns. Tests that reopen the database assign the new store to the shared variable, because the
 * helpers and the clean-up use whatever it holds.
 */
import { globSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { runWithLocale } from '#runtime-core/translation'
import { LocalStore } from './local-store.ts'

let directory: string
let store: LocalStore

beforeEach(async () => {
  directory = mkdtempSync(join(tmpdir(), 'quor-store-'))
  store = await LocalStore.open(directory)
})
afterEach(async () => {
  await store.close()
  rmSync(directory, { recursive: true })
})

const names = async () => (await store.projects()).map(project => project.name)
/**
 * Values go in by position: project_id, account, sync_id, base. The default '{}' stands for a
 * binding without a name of its own and not removed.
 */
const bind = (id: string, account: string, base = '{}') =>
  store.run('INSERT INTO desktop_sync VALUES (?, ?, ?, ?)', id, account, crypto.randomUUID(), base)
/**
 * The mime type needs only to differ from 'inode/directory', which doesn't count as content when
 * the default project is listed.
 */
const addFile = (project: string, path: string) =>
  store.run(
    "INSERT INTO workspace_files (user_id, project_id, path, mime, revision, updated_at) VALUES ('local', ?, ?, 'a/b', 'r', '')",
    project,
    path,
  )

test('opening again keeps everything, the device id too', async () => {
  const device = () => store.get("SELECT value FROM desktop_meta WHERE key = 'device'")
  const { id } = await store.createProject(' 短片 ')
  const before = await device()
  await store.close()
  store = await LocalStore.open(directory)
  expect(await device()).toEqual(before)
  expect(await store.project(id)).toMatchObject({ name: '短片', source: 'local', lastOpenedAt: null })
  expect(await store.openProject(id)).toMatchObject({ lastOpenedAt: expect.stringMatching(/Z$/) })
})

test('a damaged database is named', async () => {
  const other = join(directory, 'other')
  mkdirSync(other)
  // These 1,100 bytes lack SQLite's header, so reading fails. An empty file wouldn't do: SQLite
  // takes it for a new database.
  writeFileSync(join(other, 'desktop.sqlite'), 'no database'.repeat(100))
  await expect(LocalStore.open(other)).rejects.toThrow(`数据库文件已损坏：${join(other, 'desktop.sqlite')}`)
})

test('files outlive their database', async () => {
  const root = join(directory, 'projects')
  vi.stubEnv('KVT_MEDIA_ROOT', root)
  onTestFinished(() => void vi.unstubAllEnvs())
  mkdirSync(join(root, 'local/default'), { recursive: true })
  writeFileSync(join(root, 'local/default/a.txt'), 'work')
  const present = () => globSync('projects*/**/*.txt', { cwd: directory })

  // This reopening finds the tables that beforeEach made, so the project folder must stay where it
  // is.
  await store.close()
  store = await LocalStore.open(directory)
  expect(present()).toEqual(['projects/local/default/a.txt'])
  await store.close()
  // An emptied file has no tables, which open() takes for a lost database: it renames `projects`
  // to `projects-` plus a timestamp before creating the schema.
  writeFileSync(join(directory, 'desktop.sqlite'), '')
  store = await LocalStore.open(directory)
  expect(present()).toEqual([expect.stringMatching(/^projects-[-\dT]+\/local\/default\/a\.txt$/)])
})

test('the default project is listed once it holds a file of the user, named in their language', async () => {
  // The settings file is left out whatever its case, so the project still counts as empty.
  await addFile('default', 'Settings/providers.json')
  expect(await names()).toEqual([])
  await addFile('default', 'a.txt')
  expect(await names()).toEqual(['项目'])
  // The stored name is empty, so the same row reads differently in another language.
  expect(await runWithLocale('en', names)).toEqual(['Project'])
})

test('an early version’s state is read, and keeps the default project in the list', async () => {
  expect(await store.workspaceForUser()).toMatchObject({
    workspace: null,
    assets: [],
    updatedAt: null,
  })
  // No file exists here; assets other than '[]' are enough to make the default project count as
  // used.
  await store.run(
    "INSERT INTO workspace_state (user_id, project_id, assets) VALUES ('local', 'default', '[1]')",
  )
  expect(await store.workspaceForUser()).toMatchObject({ workspace: {}, assets: [1], canvasFiles: {} })
  expect(await names()).toEqual(['项目'])
})

test('names are one rule and unique, also against hidden projects', async () => {
  // Forty emoji are 80 UTF-16 units, so passing here shows that the limit of 40 counts characters,
  // not string length.
  const { id } = await store.createProject('🎬'.repeat(40))
  await expect(store.createProject('一'.repeat(41))).rejects.toMatchObject({ status: 422 })
  // The default project is hidden and stored without a name, so its displayed name is still free.
  expect(await store.renameProject(id, '项目')).toMatchObject({ id, name: '项目' })
  await expect(store.createProject('项目')).rejects.toMatchObject({ status: 409, message: '已有同名项目' })
  expect(await store.renameProject(id, '二')).toMatchObject({ id, name: '二' })
  // Now the default project is listed, and its displayed name blocks others although the table
  // holds an empty string.
  await addFile('default', 'a.txt')
  await expect(store.createProject('项目')).rejects.toMatchObject({ status: 409 })
  await expect(store.renameProject(id, '项目')).rejects.toMatchObject({ status: 409 })
  await expect(store.renameProject('gone', '三')).rejects.toMatchObject({ status: 404 })
})

test('account projects come and go with their account and have their own name there', async () => {
  const { id } = await store.createProject('甲')
  // No account is signed in yet, so the binding hides the project from the list and from
  // project(), while projectLabel() still finds it.
  await bind(id, 'a', '{"name":"云端甲"}')
  expect(await names()).toEqual([])
  await expect(store.project(id)).rejects.toMatchObject({ status: 404, message: '账号项目不存在' })
  expect(await store.projectLabel(id)).toBe('云端甲')
  store.activeAccount = 'a'
  expect(await store.renameProject(id, '乙')).toMatchObject({ name: '乙', source: 'account' })
  // json('true') stores a JSON boolean, which `->>` reads back as 1.
  await store.run("UPDATE desktop_sync SET base = json_set(base, '$.removed', json('true'))")
  expect(await names()).toEqual([])
})

test('a project may be called like one that the list no longer shows, which keeps its own name', async () => {
  await store.renameProject('default', 'Film') // and all its files are removed
  const { id } = await store.createProject('甲')
  await bind(id, 'a')
  expect(await names()).toEqual([])
  // Creating '甲' first copies that name into the hidden project's binding and then puts its id
  // into the projects table, which is why the label below is unchanged. The default project just
  // loses 'Film'.
  for (const name of ['Film', '甲']) await store.createProject(name)
  expect(await names()).toEqual(['Film', '甲'])
  expect(await store.projectLabel(id)).toBe('甲')
  await expect(store.createProject('Film')).rejects.toMatchObject({ status: 409 })
})

test('a trashed file brings its project back under the old id, and only to its own account', async () => {
  // The restored name uses the first eight characters, 'abcdefgh'. The project above already has
  // that name, hence the suffix -2; the second call finds the project and adds nothing.
  const id = 'abcdefgh-1'
  await store.createProject('恢复项目-abcdefgh')
  expect(await store.ensureTrashProject(id, '')).toMatchObject({ id, name: '恢复项目-abcdefgh-2' })
  expect(await store.ensureTrashProject(id, '')).toMatchObject({ name: '恢复项目-abcdefgh-2' })
  await expect(store.ensureTrashProject('x', 'a')).rejects.toThrow('账号已切换，回收站恢复已停止')
  store.activeAccount = 'a'
  // The project exists without a binding, so it is local and a file from an account may not return
  // to it. Below, 'mine' is bound to 'a' and refuses a local file.
  await expect(store.ensureTrashProject(id, 'a')).rejects.toThrow('恢复项目的归属已变化')
  expect(await store.ensureTrashProject('mine', 'a')).toMatchObject({ id: 'mine', source: 'account' })
  await expect(store.ensureTrashProject('mine', '')).rejects.toThrow('恢复项目的归属已变化')
})

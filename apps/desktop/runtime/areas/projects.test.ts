/*
 * Exercises projects, files, trash, characters, tags and copies for other programs over HTTP, with
 * a runtime started anew for each test. The native side is a set of stubs; its trash moves things
 * into a bin folder, and tests swap it for one that fails or interferes. An added area lends out
 * the runtime's services for steps taken without a route, such as restoring from the trash or
 * ageing its rows. Several tests compare what the routes list with what lies on disk, so that a
 * refused or interrupted change is seen to lose nothing.
 */
import { cpSync, globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { mayBeLeft } from '#contracts/workspace/project-layout'
import { areas } from '#runtime/areas'
import type { RuntimeServices } from '#runtime/services'
import { startTestRuntime } from '#runtime/start-test-runtime'

const PROJECTS = '/api/imagine/workspace/projects'
const FILES = '/api/imagine/workspace/files'
/** What each thing's name gets on its way to the trash. */
const MOVED_AT = / \d{4}-\d\d-\d\d \d\d\.\d\d\.\d\d/

let runtime: Awaited<ReturnType<typeof startTestRuntime>>
let services: RuntimeServices
/**
 * Set afresh before each test, so a replacement made in one test doesn't reach the next.
 */
let trashItem: (path: string) => Promise<void>
/** What reached the system's trash. */
const trashed = () =>
  globSync('**', { cwd: join(runtime.directory, 'bin') })
    .map(path => path.replace(MOVED_AT, ''))
    .sort()

beforeEach(async () => {
  trashItem = async path => {
    // Only the last part of the path is kept, so each thing lands directly in bin under the name
    // it was handed over with.
    cpSync(path, join(runtime.directory, 'bin', path.slice(path.lastIndexOf('/') + 1)), { recursive: true })
    await rm(path, { recursive: true })
  }
  const native = {
    changeSession: async (apply: () => void) => apply(),
    reveal: () => {},
    // Wrapped in a function so that each call looks the variable up again. Passed directly, a
    // trashItem replaced later in a test would never be called.
    trash: (path: string) => trashItem(path),
    save: async () => false,
  }
  // Serves no route; it only keeps the services for the tests.
  const lend = (opened: RuntimeServices) => {
    services = opened
    return {}
  }
  runtime = await startTestRuntime({ native }, [...areas, lend])
})
afterEach(() => runtime.stop())

const ask = (method: string, path: string, body?: unknown) => runtime.ask(method, path, body)
/**
 * Writes a file that doesn't exist yet, hence the null revision, and returns the new revision,
 * which later changes to the file have to send.
 */
const write = async (path: string, content: string, project = 'default') => {
  const mutation = { operation: 'write', path, project, revision: null, content, encoding: 'text' }
  const { status, body } = await ask('POST', `${FILES}?project=${project}`, {
    ...mutation,
    mime: 'text/plain',
  })
  expect(status).toBe(200)
  return body.revision as string
}
const entries = async (project = 'default') =>
  (await ask('GET', `${FILES}?project=${project}`)).body.entries as { path: string; revision: string }[]
const paths = async (project?: string) => (await entries(project)).map(entry => entry.path)
const text = async (path: string) =>
  (await runtime.request(`${FILES}?path=${encodeURIComponent(path)}`)).text()
/**
 * The slash keeps neighbours out: for the folder a, the file a/x counts and ab/x doesn't.
 */
const below = async (folder: string) => (await entries()).filter(({ path }) => path.startsWith(`${folder}/`))

test('a project is made, renamed, opened, filled and removed into the system trash', async () => {
  const { project } = (await ask('POST', PROJECTS, { name: ' 短片: 一 ' })).body
  // The first name was sent with spaces around it. The clash shows that it was stored trimmed.
  expect(await ask('POST', PROJECTS, { name: '短片: 一' })).toEqual({
    status: 409,
    body: { error: '已有同名项目' },
  })
  expect((await ask('POST', `${PROJECTS}/rename`, { id: project.id, name: '项目' })).status).toBe(200)
  expect((await ask('POST', `${PROJECTS}/rename`, { id: project.id, name: '二: 稿' })).status).toBe(200)
  await ask('POST', `${PROJECTS}/open`, { id: project.id })
  await write('a/b.txt', 'b', project.id)
  expect((await ask('GET', PROJECTS)).body.projects).toEqual([
    { ...project, name: '二: 稿', lastOpenedAt: expect.stringMatching(/Z$/), fileCount: 1 },
  ])

  // Kept so that the working trash can be put back after the failing one.
  const deliver = trashItem
  trashItem = () => Promise.reject(new Error('no trash here'))
  expect((await ask('POST', `${PROJECTS}/remove`, { id: project.id })).status).toBe(503)
  expect(await paths(project.id)).toEqual(['a/b.txt'])

  trashItem = deliver
  const locate = services.files.locate
  // While the removal is locating the project's files, another one is written. The removal has to
  // notice it and answer 409, with both files still in the project and nothing in the bin. Only
  // the first call is replaced; later ones reach the real method.
  vi.spyOn(services.files, 'locate').mockImplementationOnce(async (...asked) => {
    await write('late.txt', 'late', project.id)
    return locate(...asked)
  })
  expect((await ask('POST', `${PROJECTS}/remove`, { id: project.id })).status).toBe(409)
  expect([await paths(project.id), trashed()]).toEqual([['a/b.txt', 'late.txt'], []])

  // from the last look on, no file gets in
  const late: number[] = []
  // Tries to write once the files have left for the bin but before the removal has finished. The
  // project must refuse it with a 503, or the new file would vanish with the project.
  trashItem = async path => {
    await deliver(path)
    const change = { operation: 'write', path: 'too late.txt', revision: null, content: '', encoding: 'text' }
    late.push(
      (await ask('POST', `${FILES}?project=${project.id}`, { ...change, project: project.id })).status,
    )
  }
  expect((await ask('POST', `${PROJECTS}/remove`, { id: project.id })).status).toBe(200)
  // The colon in 二: 稿 becomes an underscore for the system trash. The earlier late.txt goes along,
  // since this removal started after it was written.
  expect([late, trashed()]).toEqual([[503], expect.arrayContaining(['二_ 稿/a/b.txt', '二_ 稿/late.txt'])])
  // Nothing may stay behind in the folder used on the way to the trash.
  expect(readdirSync(join(runtime.directory, 'system-trash'))).toEqual([])
  expect((await ask('GET', PROJECTS)).body.projects).toEqual([])
  expect((await ask('GET', `${FILES}?project=${project.id}`)).status).toBe(404)
})

test('what the user throws away goes to the system trash, or stays where it is', async () => {
  await write('aux/b.txt', 'b')
  // The folder is sent without a revision of its own; the entries in it, with their revisions,
  // stand for what the caller has seen.
  const sourceEntries = await entries()
  const remove = { operation: 'remove', path: 'aux', revision: null, sourceEntries, trash: true }
  const deliver = trashItem
  trashItem = () => Promise.reject(new Error('no trash here'))
  expect(await ask('POST', FILES, remove)).toEqual({
    status: 503,
    body: { error: '当前环境无法使用系统废纸篓' },
  })
  expect(await paths()).toEqual(['aux/b.txt'])
  trashItem = deliver
  // The very same request goes through now, which shows that the refused one changed neither the
  // files nor their revisions.
  expect((await ask('POST', FILES, remove)).status).toBe(200)
  // aux is a reserved device name on Windows, so it is handed over as aux_. The outer aux_ is the
  // thing trashed, its time cut off by the helper, and the inner one is the folder itself.
  expect([await paths(), trashed()]).toEqual([[], expect.arrayContaining(['aux_/aux_/b.txt'])])
})

test('the system trash gets every file, whatever its name, and none goes whose copy fails', async () => {
  // Names that some file systems refuse or confuse. The first two would become one name if ? and *
  // were replaced alike and case ignored; A.txt and a.txt differ in case only; con is reserved on
  // Windows; and a folder ends in a dot and a space. Each file holds its own name as content, so
  // it can be recognised after a renaming.
  const names = ['What now?.md', 'what now*.md', 'A.txt', 'a.txt', 'con.txt', 'end. /x']
  for (const name of names) await write(`a/${name}`, name)
  const remove = async () => {
    const sourceEntries = await entries()
    return ask('POST', FILES, { operation: 'remove', path: 'a', revision: null, sourceEntries, trash: true })
  }
  const locating = vi.spyOn(services.files, 'locate')
  // One file fails to be located, once. The whole removal must then fail with a 500 and leave all
  // the files, not only the one in question.
  locating.mockRejectedValueOnce(Object.assign(new Error('no such name'), { code: 'ENOENT' }))
  expect([(await remove()).status, (await paths()).length]).toEqual([500, names.length])
  expect((await remove()).status).toBe(200)
  // The last alternative finds the file x whatever its folder is called by now.
  const kept = globSync('**/*{.md,.txt,/x}', { cwd: join(runtime.directory, 'bin') })
  expect(kept.map(name => readFileSync(join(runtime.directory, 'bin', name), 'utf8')).sort()).toEqual(
    names.sort(),
  )
  expect(kept.every(name => !/[?*]|con\.txt|\. /.test(name))).toBe(true)
  // Compared in lower case, because two names that differ only in case would overwrite each other
  // on a file system that ignores it.
  expect(new Set(kept.map(name => name.toLowerCase())).size).toBe(names.length)
})

test('a folder moves with its links, unless something outside uses a file in it', async () => {
  // One link stays inside the folder and the other leads out of it. Moving the folder to another
  // depth breaks only the second.
  await write('旧 稿/a [1].md', '[b](<b 🎬.md>) ![c](../c.png)')
  await write('旧 稿/b 🎬.md', 'b')
  await write('c.png', 'c')
  const move = async (path: string, target: string) =>
    ask('POST', FILES, {
      operation: 'rename',
      path,
      target,
      revision: null,
      sourceEntries: await below(path),
    })
  expect((await move('旧 稿', 'x/新')).status).toBe(200)
  const moved = await text('x/新/a [1].md')
  // The folder x/新 lies two levels below the root where 旧 稿 lay one, so ../c.png becomes
  // ../../c.png.
  expect(moved).toContain('../../c.png')
  // The link may be written plainly or percent-encoded; both name the same file.
  expect(moved).toMatch(/b( |%20)(🎬|%F0%9F%8E%AC)\.md/)

  // Now the document lies outside the moved folder and points into it. Such a link isn't
  // rewritten: the move is refused and the document named.
  await write('outside.md', '![](<x/新/b 🎬.md>)')
  expect(await move('x/新', 'y')).toEqual({
    status: 409,
    body: { error: '该文件仍被文档 outside.md 作为原件使用，请保持原位，另存副本后整理' },
  })
})

test('a saved character keeps its pictures', async () => {
  // The extra mood and the item without id or images must both survive when a rename rewrites the
  // file.
  const item = { id: '1', name: '猫', images: [{ path: 'cat.png' }], mood: 'calm' }
  const broken = { name: 'kept as it is' }
  const revision = await write('cat.png', 'cat')
  await write('assets/characters.json', JSON.stringify({ version: 1, items: [item, broken] }))
  const remove = { operation: 'remove', path: 'cat.png', revision }
  expect((await ask('POST', FILES, remove)).status).toBe(409)

  const characters = '/api/imagine/workspace/characters'
  await ask('POST', characters, { action: 'rename', projectId: 'default', id: '1', name: ' 老猫 ' })
  // The list leaves out the incomplete item, trims the new name and adds a description that the
  // file doesn't have.
  expect((await ask('GET', characters)).body.items).toMatchObject([
    { id: '1', name: '老猫', description: '', projectId: 'default', images: [{ path: 'cat.png' }] },
  ])
  expect(JSON.parse(await text('assets/characters.json')).items).toMatchObject([{ mood: 'calm' }, broken])
  expect((await ask('POST', characters, { action: 'delete', projectId: 'default', id: '1' })).status).toBe(
    200,
  )
  expect((await ask('POST', characters, { action: 'delete', projectId: 'default', id: '1' })).status).toBe(
    404,
  )
  // With the character deleted nothing uses the picture any more, so the removal refused above now
  // succeeds.
  expect((await ask('POST', FILES, remove)).status).toBe(200)

  // Cut off in the middle, so it no longer parses. The list must report it as damaged and not
  // fail.
  await services.files.upsert('assets/characters.json', 'application/json', Buffer.from('{"version":1,"it'))
  expect((await ask('GET', characters)).body).toMatchObject({
    items: [],
    damaged: [{ projectId: 'default' }],
  })
  const setAside = () => ask('POST', characters, { action: 'setAside', projectId: 'default' })
  expect((await setAside()).status).toBe(200)
  expect((await ask('GET', characters)).body).toMatchObject({ items: [], damaged: [] })
  // Nothing is damaged any more, so there is nothing left to set aside.
  expect((await setAside()).status).toBe(409)
  // The broken file was moved, not deleted: its text is still there in full under a name that
  // contains damaged.
  const [kept] = (await services.files.list('default')).filter(({ path }) => path.includes('damaged'))
  expect(await text(kept!.path)).toBe('{"version":1,"it')
  expect(['assets/characters.json', kept!.path].map(mayBeLeft)).toEqual([false, true]) // the user may delete it
})

test('a removed file comes back from the trash with its name and tags, beside whatever took its place', async () => {
  const revision = await write('a/b.txt', 'first')
  const tagsPath = '/api/imagine/workspace/asset-tags'
  // The new tag is the last one in the list.
  const [tag] = (await ask('POST', tagsPath, { operation: 'create', label: '夜景' })).body.tags.slice(-1)
  const assign = { operation: 'assign', path: 'a/b.txt', revision, tagRevision: '', tags: [tag.id] }
  expect((await ask('POST', tagsPath, assign)).body.tags).toEqual([tag.id])
  // The first assignment changed the file's tag revision, so the one in this repeated request is
  // out of date.
  expect((await ask('POST', tagsPath, assign)).status).toBe(409)
  const { nameRevision } = (await ask('GET', FILES)).body.entries[0]
  const rename = { path: 'a/b.txt', revision, nameRevision, displayName: '开场/一' }
  // The slash becomes an underscore and the file's ending is added: 开场/一 gives 开场_一.txt.
  expect((await ask('POST', '/api/imagine/workspace/asset-name', rename)).body.displayName).toBe(
    '开场_一.txt',
  )

  await ask('POST', FILES, { operation: 'remove', path: 'a/b.txt', revision })
  await write('a/b.txt', 'second')
  await ask('POST', tagsPath, { operation: 'remove', id: tag.id })
  const [row] = await services.store.all<{ id: string }>('SELECT id FROM desktop_trash')
  // The old path is taken by the second file, so the restored one gets the next free name and
  // overwrites nothing.
  expect(await services.trash.restore(row!.id)).toEqual({ project: 'default', path: 'a/b-2.txt' })
  expect([await text('a/b.txt'), await text('a/b-2.txt')]).toEqual(['second', 'first'])
  // The restored file has its display name and tag back, although the tag itself was deleted in
  // the meantime. The file that took its place has inherited neither.
  expect((await ask('GET', FILES)).body.entries).toMatchObject([
    { path: 'a/b-2.txt', displayName: '开场_一.txt', tags: [tag.id], sourceKind: 'user' },
    { path: 'a/b.txt', displayName: 'b.txt', tags: [] },
  ])
  expect(readdirSync(join(runtime.directory, 'trash'))).toEqual([])
  // Restoring uses the row up, so the same id can't be restored twice.
  await expect(services.trash.restore(row!.id)).rejects.toMatchObject({ status: 404 })

  // This row carries its content in the bytes column and has no file on disk. It must be
  // restorable too.
  await services.store.run(
    `INSERT INTO desktop_trash (id, project_id, path, mime, bytes, deleted_at)
     VALUES ('early', 'default', 'early.txt', 'text/plain', x'6869', '')`,
  )
  await services.trash.restore('early')
  expect(await text('early.txt')).toBe('hi')

  for (const path of ['old.txt', 'new.txt'])
    await ask('POST', FILES, { operation: 'remove', path, revision: await write(path, path) })
  // Only this row is aged, so the sweep has one file to drop and one to keep.
  await services.store.exec("UPDATE desktop_trash SET deleted_at = '2020-01-01' WHERE path = 'old.txt'")
  // as after the data folder was moved here from another place
  await services.store.exec("UPDATE desktop_trash SET disk_path = '/elsewhere/trash/' || id || '/content'")
  // The stored paths of both rows now lead nowhere. The sweep must still keep the content of
  // new.txt, and the restore below must find it in the present data folder.
  await services.trash.sweep()
  const [kept, ...others] = await services.store.all<{ id: string; path: string }>(
    'SELECT id, path FROM desktop_trash',
  )
  expect([kept!.path, others]).toEqual(['new.txt', []])
  expect(readdirSync(join(runtime.directory, 'trash'))).toHaveLength(1)
  await services.trash.restore(kept!.id)
  expect(await text('new.txt')).toBe('new.txt')
})

test('other programs get a readable copy; what they write there stays, and touches no project', async () => {
  const path = 'notes.txt'
  const revision = await write(path, 'one')
  const locate = async () =>
    (await ask('POST', '/api/desktop/local-path', { path, project: 'default', prepare: true })).body
  const body = await locate()
  expect(body).toMatchObject({ copy: true, path: join(runtime.directory, 'files', '项目', 'notes.txt') })
  writeFileSync(body.path, 'written outside')
  const next = { operation: 'write', path, revision, content: 'two', encoding: 'text', mime: 'text/plain' }
  expect((await ask('POST', FILES, next)).status).toBe(200)
  // The first copy keeps what the other program wrote, and asking again yields the project's
  // present text.
  expect([readFileSync(body.path, 'utf8'), readFileSync((await locate()).path, 'utf8')]).toEqual([
    'written outside',
    'two',
  ])
  // however often the file is fetched and the copy edited, and whatever its length
  const edited = new Map([[body.path, 'written outside']])
  // TWO and six are as long as the project's text, so a check of the size alone would take such an
  // edited copy for an untouched one.
  for (const words of ['TWO', 'more', 'two!', 'six']) {
    const copy = (await locate()).path
    // Each round must get a path that no program has written to yet, holding the project's text.
    expect([edited.has(copy), readFileSync(copy, 'utf8')]).toEqual([false, 'two'])
    writeFileSync(copy, words)
    edited.set(copy, words)
  }
  for (const [copy, words] of edited) expect(readFileSync(copy, 'utf8')).toBe(words)
  const device = (value: string) => ask('POST', '/api/desktop/device-path', { path: value, action: 'locate' })
  expect((await device(body.path)).body).toEqual({ path: body.path, missing: false })
  // For a file that is gone the answer is its folder, marked as missing.
  expect((await device(`${body.path}.gone`)).body).toEqual({ path: join(body.path, '..'), missing: true })
  // An empty path, network shares with either kind of slash, a file URL and a path with a line
  // break are all refused.
  for (const refused of ['', '//server/share', '\\\\server', 'file:///etc', 'a\nb'])
    expect((await device(refused)).status).toBe(422)
})

test('a route speaks the language of its request', async () => {
  const headers = { 'accept-language': 'en', origin: runtime.address }
  const reply = await runtime.request(`${PROJECTS}/open`, {
    method: 'POST',
    headers,
    body: '{"id":"default"}',
  })
  // The same default project appears as 项目 in the test above; here the language header turns it
  // into Project.
  expect(await reply.json()).toMatchObject({ project: { name: 'Project' } })
})

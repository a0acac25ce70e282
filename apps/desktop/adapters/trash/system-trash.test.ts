/*
 * Starts the whole desktop runtime on a temporary desk folder, with a trash that only moves things
 * into "bin". Selected calls of `node:fs/promises` are wrapped so that a test can act just before
 * each of them. The first test uses this to copy the desk at every such step of a removal, then
 * starts the app on each copy and checks where the project ended up. The second test moves things
 * back out of the trash and follows what the app reports about them across restarts.
 */
import { execFileSync } from 'node:child_process'
import { globSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { areas } from '#runtime/areas'
import type { RuntimeServices } from '#runtime/services'
import { startTestRuntime } from '#runtime/start-test-runtime'

/**
 * `vi.mock` is hoisted above the imports, so its factory can only reach what `vi.hoisted` made
 * before it. Tests replace the method on this shared object.
 */
const disk = vi.hoisted(() => ({ beforeChange() {} }))
vi.mock('node:fs/promises', async importOriginal => {
  const own = await importOriginal<Record<string, (...given: unknown[]) => unknown>>()
  const changes = ['copyFile', 'link', 'mkdir', 'rename', 'rm', 'writeFile'].map(name => [
    name,
    (...given: unknown[]) => {
      // Looked up at each call, so a hook set after the app has started still takes effect. It
      // runs before the real change begins, which shows the disk between two steps.
      disk.beforeChange()
      return own[name]!(...given)
    },
  ])
  return { ...own, ...Object.fromEntries(changes) }
})

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quor-system-trash-'))
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => rmSync(folder, { recursive: true }))

const REMOVE = '/api/imagine/workspace/projects/remove'
/**
 * Two paths hold the same text: contents shared by several rows are copied into the trash, while
 * one with a single name may be linked.
 */
const TEXTS = { 'a.md': 'a', 'b/film.mp4': 'film', 'b/again.mp4': 'film', 'b/c/d.md': 'd' }

/** The app on this desk, tidied up. What it throws away lies in the folder "bin". */
async function start(
  desk: string,
  trash = (path: string) => renameSync(path, join(desk, 'bin', basename(path))),
) {
  // `renameSync` makes no parent folders, so "bin" has to exist before anything is thrown away.
  for (const name of ['bin', 'data']) mkdirSync(join(desk, name), { recursive: true })
  let services!: RuntimeServices
  // Passed as the last area, it adds nothing of its own and only keeps the opened services for the
  // test.
  const lend = (opened: RuntimeServices) => ((services = opened), {})
  const runtime = await startTestRuntime(
    {
      directory: join(desk, 'data'),
      restoredFolder: join(desk, 'Restored'),
      native: {
        changeSession: async apply => apply(),
        reveal() {},
        trash: async path => trash(path),
        save: async () => false,
      },
    },
    [...areas, lend],
  )
  const { files, systemTrash } = services
  // Waiting here means that leftovers of a killed run are dealt with before a test looks at the
  // folders.
  await systemTrash.sweep()
  await files.sweep()
  const read = async (project: string) => {
    const texts = (await files.list(project)).map(async ({ path }) => [
      path,
      String((await files.read(path, project)).bytes),
    ])
    return Object.fromEntries(await Promise.all(texts)) as object
  }
  return { ...runtime, ...services, read }
}

/** The files of each thing in a folder, by their paths in the project. */
function things(place: string) {
  return globSync(join(place, '*')).map(thing => {
    const files = globSync('**/*.{md,mp4}', { cwd: thing })
    return Object.fromEntries(files.map(path => [path, readFileSync(join(thing, path), 'utf8')]))
  })
}

test('killed at any moment of its removal, a project is whole in the app or in the trash, and nothing else is left', async () => {
  const desk = join(folder, 'desk')
  const app = await start(desk)
  const { id } = await app.store.createProject('Film')
  for (const [path, text] of Object.entries(TEXTS)) await app.files.upsert(path, 'a/b', Buffer.from(text), id)
  let kills = 0
  // The copies are named 0, 1, 2 and so on, and lie beside the desk, so none contains an earlier
  // one. Links must survive copying because the sweep tells second names by their link count.
  disk.beforeChange = () => {
    // second names stay second names
    execFileSync('cp', ['-a', desk, join(folder, String(kills++))])
  }
  expect((await app.ask('POST', REMOVE, { id })).status).toBe(200)
  // One more copy, of the finished state. The hook is then taken out, since the restarts below
  // change files too and would keep raising `kills`.
  disk.beforeChange()
  disk.beforeChange = () => {}
  await app.stop()
  // Had the hook never run, only the finished state would be tested.
  expect(kills).toBeGreaterThan(10)

  for (let kill = 0; kill < kills; kill++) {
    const after = join(folder, String(kill))
    const again = await start(after)
    // Read before the files are overwritten with "changed". If one of them still shared its
    // content with the project, the comparison with TEXTS would fail.
    const trashed = things(join(after, 'bin'))
    // whoever finds the copy and works on it doesn't work in the project
    for (const file of globSync(join(after, '{bin,Restored}/**/*.{md,mp4}'))) writeFileSync(file, 'changed')
    const isListed = (await again.store.projects()).some(project => project.id === id)
    if (isListed) expect([kill, await again.read(id)]).toEqual([kill, TEXTS])
    else expect([kill, trashed]).toEqual([kill, [TEXTS]])
    // A kill between the handover and the removal from the app leaves the project in both places,
    // so one trashed copy is allowed beside a listed project, but never two.
    expect([kill, trashed.length < 2, globSync(join(after, 'data/system-trash/*'))]).toEqual([kill, true, []])
    await again.stop()
  }
})

test('what is put back from the trash stays, also what an earlier version threw away, and the user hears where', async () => {
  const origins = new Map<string, string>()
  const trash = (path: string) => {
    const place = join(folder, 'bin', basename(path))
    origins.set(place, path)
    renameSync(path, place)
  }
  let app = await start(folder, trash)
  for (const text of ['one', 'two']) {
    const { id } = await app.store.createProject('Film')
    await app.files.upsert('a.md', 'text/markdown', Buffer.from(text), id)
    expect((await app.ask('POST', REMOVE, { id })).status).toBe(200)
  }
  const restored = async () => (await app.ask('GET', '/api/desktop/restored')).body.place
  expect(await restored()).toBeNull()
  // Putting back is a move to the very path that was handed to the trash.
  for (const [place, path] of origins) renameSync(place, path)
  expect(await restored()).toBe(join(folder, 'Restored'))
  await app.ask('POST', '/api/desktop/restored', {})
  expect(await restored()).toBeNull()

  // A holder without the "staged-" prefix takes the other branch of the sweep: its content is
  // passed on without going to the trash.
  const early = join(folder, 'data/system-trash', crypto.randomUUID(), 'Early')
  mkdirSync(early, { recursive: true })
  writeFileSync(join(early, 'a.md'), 'early')
  // The first start moves the early item, the second must neither lose nor double it. Nothing is
  // confirmed in between, so its place is still reported.
  for (let starts = 0; starts < 2; starts++) {
    await app.stop()
    app = await start(folder, trash)
    expect(things(join(folder, 'Restored'))).toEqual(['early', 'one', 'two'].map(text => ({ 'a.md': text })))
    expect(await restored()).toMatch(/Restored\/Early /)
  }
  await app.stop()
})

/*
 * Tries the guarded files as a tool would use them, through the core or through mutate, and checks
 * the error as well as what is on disk afterwards. The project is filled through the bare store,
 * which also plays the user who edits at the same time. What an open page holds comes from `view`,
 * which a test may change while it runs.
 */
import { Readable } from 'node:stream'
import { beforeEach, expect, test, vi } from 'vitest'
import type { CanvasFileView } from '#contracts/agent/canvas-messages'
import { refusal, useProject } from '#workspace-core/testing/project'
import { toolWorkspaceFiles } from './tool-workspace-files.ts'
import { createWorkspaceFilesCore } from './workspace-files-core.ts'

const project = useProject()
const canvas = JSON.stringify({ quorvexCanvas: true, nodes: [], edges: [] })
let view: CanvasFileView

/**
 * Looked up anew at each use, because the store is made afresh for every test. The same store
 * gives the same guard, so views added in the setup stay in force.
 */
const guard = () => toolWorkspaceFiles(project.files)
const core = () => createWorkspaceFilesCore({ workspaceFiles: guard().files })
const write = (path: string) => core().write({ path, content: 'new' })
/**
 * The revisions are read just before the change, so a refusal is not due to stale ones.
 */
const change = async (operation: 'rename' | 'copy' | 'remove', path: string, target?: string) =>
  guard().files.mutate({ operation, target, ...(await project.seen(path)) })

beforeEach(async () => {
  view = { paths: ['open.json', 'assets/shown'], uncertain: false }
  // The provider reads the variable when it is asked, so a later change to `view` takes effect
  // without adding it again.
  guard().addViews(() => [view])
  await project.files.withProviderStoreAccess(() => project.put('settings/providers.json'))
  for (const path of ['open.json', 'boards/closed.json', 'Études/Été.json'])
    await project.put(path, canvas, 'application/json')
  await project.files.withPluginAccess(() => project.put('nodes/plugins.json'))
  for (const path of ['notes/a.txt', 'assets/n1/content.md', 'settings/system.md']) await project.put(path)
})

// The attempts are functions because the table is built before any project exists. Several paths
// differ from the stored ones in case alone, such as OPEN.json for open.json, since a disk may
// take both for the same file.
test.each([
  ['the keys', () => write('Settings/Providers.json'), 403, '该文件受保护'],
  ['reading the keys', () => core().read({ path: 'settings/providers.json' }), 403, '该文件受保护'],
  ['the folder of the keys', () => change('rename', 'settings', 'old'), 403, '该路径受保护'],
  ['a copy of that folder', () => change('copy', 'settings', 'old'), 403, '该路径受保护'],
  ['its own instructions', () => write('settings/system.md'), 403, '该路径受保护'],
  ['the user’s rules', () => write('Settings/AGENTS.md'), 403, '“Settings”是应用存放'],
  ['what the user is said to have said', () => write('settings/memory.md'), 403, '“settings”是应用存放'],
  ['a conversation', () => write(`agent/${crypto.randomUUID()}.json`), 403, '“agent”是应用存放'],
  ['a place that no list shows', () => change('copy', 'notes', 'Agent/notes'), 403, '“Agent”是应用存放'],
  ['the saved characters', () => write('assets/characters.json'), 403, '该路径受保护'],
  ['the folder of both', () => change('remove', 'settings'), 403, '该路径受保护'],
  ['the list of plug-ins', () => write('nodes/plugins.json'), 403, '该路径受保护'],
  ['a new script', () => write('Nodes/evil.umd.js'), 403, '该路径受保护'],
  ['a folder renamed to ext', () => change('rename', 'notes', 'ext'), 403, '该路径受保护'],
  [
    'a copy into ext in a batch',
    () =>
      guard().files.mutate({
        operation: 'copy',
        path: 'notes/a.txt',
        copies: [{ path: 'notes/a.txt', target: 'ext/a.js', revision: 'any' }],
      }),
    403,
    '该路径受保护',
  ],
  ['the open canvas', () => write('OPEN.json'), 409, '正在Quorvex里打开'],
  ['the folder of a shown node', () => write('assets/shown/new.txt'), 409, '正在Quorvex里打开'],
  ['a closed canvas', () => write('boards/closed.json'), 409, '画布文件请使用画布工具'],
  ['a closed canvas with accents', () => write('Études/Été.json'), 409, '画布文件请使用画布工具'],
  ['a file below a file', () => write('assets/n1/content.md/x'), 409, '请用节点工具编辑'],
  ['a folder with a canvas', () => change('remove', 'boards'), 409, '画布文件请使用画布工具'],
  ['a node’s file', () => write('assets/n1/content.md'), 409, '请用节点工具编辑'],
  ['a move among nodes’ files', () => change('rename', 'notes/a.txt', 'assets/a.txt'), 409, '请将副本保存'],
])('a tool is refused %s, and nothing changes', async (_, attempt, status, words) => {
  // The listing carries revisions, so it would also show a file that was rewritten in place.
  const before = await project.files.list()
  await expect(attempt()).rejects.toMatchObject(refusal(status, words))
  expect(await project.files.list()).toEqual(before)
})

test('while a page is at work, only new files can be written', async () => {
  view.busy = true
  await expect(write('notes/a.txt')).rejects.toMatchObject(refusal(409, '画布正在同步状态'))
  await write('notes/b.txt')
  // A copy leaves its source as it is, so neither the busy page nor the rule against writing
  // nodes/plugins.json stands in its way; the target alone counts as touched.
  await change('copy', 'nodes/plugins.json', 'notes/plugins.json')
  view.busy = false
  await write('notes/a.txt')
  expect(await project.text('notes/a.txt')).toBe('new')
})

const stream = (path: string) =>
  guard().files.writeStream({ path, mime: 'text/plain', overwrite: true, stream: Readable.from(['new']) })

test.each([
  ['write', () => write('notes/a.txt')],
  ['streamed write', () => stream('notes/a.txt')],
  ['removal', () => change('remove', 'notes')],
  ['move', () => change('rename', 'notes/a.txt', 'b.txt')],
])('a file that a page opens while a tool’s %s is prepared stays as it is', async (_, attempt) => {
  // The first check finds no open file and the second finds notes/a.txt, as if a page had opened
  // it in between. A count of 2 proves that the refusal came from the check at the commit, not
  // from the one before the change.
  let checks = 0
  guard().addViews(() => [{ paths: checks++ ? ['notes/a.txt'] : [], uncertain: false }])
  await expect(attempt()).rejects.toMatchObject(refusal(409, '正在Quorvex里打开'))
  expect([checks, await project.text('notes/a.txt')]).toEqual([2, 'notes/a.txt'])
})

test('what a tool overwrites is kept first, unless the write fails, and is never newer than that', async () => {
  const undo = vi.fn()
  const beforeRemove = vi.fn(async () => undo)
  project.files.hooks.beforeRemove = beforeRemove
  // Nothing lies at this path yet, so there is nothing to keep and the hook is not called.
  await write('notes/new.txt')
  expect(beforeRemove).not.toHaveBeenCalled()
  for (const overwrite of [write, stream]) await overwrite('notes/a.txt')
  expect([beforeRemove.mock.calls.length, undo.mock.calls.length]).toEqual([2, 0])
  // The file changes after the guard has noted its revision and before the store writes. The noted
  // revision is then out of date, which must end in a 409 with the user's text intact.
  beforeRemove.mockImplementation(async () => {
    await project.put('notes/a.txt', 'typed meanwhile')
    return undo
  })
  for (const overwrite of [write, stream])
    await expect(overwrite('notes/a.txt')).rejects.toMatchObject(refusal(409))
  // Two failed writes, two calls of `undo`: what was kept for them is given back, while the two
  // successful writes before had called it not once.
  expect([await project.text('notes/a.txt'), undo.mock.calls.length]).toEqual(['typed meanwhile', 2])
})

test('only the execution that wrote a node’s file can take it back', async () => {
  await guard().run(async () => {
    await write('assets/n1/kept.txt')
    await write('assets/n1/undone.txt')
    await change('remove', 'assets/n1/undone.txt')
  })
  // This second run starts without any writes of its own, so the file that the first run left
  // counts as somebody else's.
  const later = guard().run(() => change('remove', 'assets/n1/kept.txt'))
  await expect(later).rejects.toMatchObject(refusal(409, '节点内部文件保持原位'))
  const { entries } = await core().list({ pathPrefix: 'assets/' })
  expect(entries.map(({ path }) => path)).toEqual(['assets/n1/content.md', 'assets/n1/kept.txt'])
})

test('a Chinese text that is read in pages joins to the file', async () => {
  // One repetition takes 25 bytes in UTF-8: six characters of 3, the fox of 4 and the comma of 3.
  // With the 3 bytes of the byte order mark that makes 5003, hence six pages of at most 1000.
  const content = `\uFEFF${'雪地里的狐狸🦊，'.repeat(200)}`
  await core().write({ path: 'story.md', content, mime: 'text/markdown; charset=utf-8' })
  const pages: string[] = []
  for (let offset: number | null = 0; offset !== null;) {
    const page = await core().read({ path: 'story.md', maxBytes: 1000, offset })
    pages.push('text' in page ? page.text! : '')
    offset = page.nextOffset
  }
  expect([pages.length, pages.join('')]).toEqual([6, content])
  // Bytes 0 to 2 are the byte order mark and 3 to 5 the first character, so offset 4 falls inside
  // that character.
  await expect(core().read({ path: 'story.md', offset: 4 })).rejects.toThrow('UTF-8 字符边界')
})

test('lists, binary reads and writes keep to their limits', async () => {
  await project.put('a.bin', 'x'.repeat(800), 'application/octet-stream')
  expect(await core().read({ path: 'a.bin', maxBytes: 500 })).toMatchObject({
    bytes: 750,
    nextOffset: 750,
  })
  // Nine files are stored, but settings/providers.json is hidden from tools, which leaves 8. A
  // limit below one still gives one entry, so a reader who follows nextOffset moves on.
  expect(await core().list({ limit: 0.5 })).toMatchObject({
    entries: [{ path: 'a.bin' }],
    total: 8,
    nextOffset: 1,
  })
  await expect(core().list({ offset: 1.5 })).rejects.toThrow('非负整数')
  await expect(core().write({ path: 'b', content: 'x'.repeat(200_001) })).rejects.toMatchObject(refusal(413))
})

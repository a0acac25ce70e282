/*
 * Runs the desktop file layer against a real store in a temporary directory and checks the names,
 * tags and imports it reports. Each test gets a new directory, store and file layer from
 * `beforeEach`, so paths like `a.png` can recur without clashing. The helpers `write`, `change`
 * and `names` put files in, move or copy them, and read back what the listing says; the tests then
 * compare display names, kinds and revisions.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { lastSegment } from '#contracts/workspace/workspace-path'
import type { StreamedWrite } from '#workspace-core/file-types'
import { LocalStore } from '#adapters/store/local-store'
import { type DesktopWorkspaceFiles, openDesktopFiles } from './workspace-files.ts'

let directory: string
let store: LocalStore
let files: DesktopWorkspaceFiles

beforeEach(async () => {
  directory = mkdtempSync(join(tmpdir(), 'quor-names-'))
  // Set before the store and the file layer are opened, so both start with the project root inside
  // the temporary directory.
  vi.stubEnv('KVT_MEDIA_ROOT', join(directory, 'projects'))
  store = await LocalStore.open(directory)
  files = openDesktopFiles(store)
})
afterEach(async () => {
  // The store is closed first, because some systems refuse to delete files that are still open.
  await store.close()
  rmSync(directory, { recursive: true })
})

/**
 * The content is the path itself, so files at different paths differ in their bytes as well.
 */
const write = (path: string, more: Partial<StreamedWrite> = {}) =>
  files.writeStream({ path, mime: 'image/png', stream: Readable.from([Buffer.from(path)]), ...more })
/**
 * Builds the request from a fresh listing, as a move needs the entries it concerns. The added
 * slashes make "a" match "a" and "a/1.png" but not "ab.png". The revision is null when the listing
 * has no entry for the path itself.
 */
const change = async (operation: 'rename' | 'copy', path: string, target: string, more = {}) => {
  const entries = await files.list()
  const sourceEntries = entries.filter(entry => `${entry.path}/`.startsWith(`${path}/`))
  const revision = sourceEntries.find(entry => entry.path === path)?.revision ?? null
  await files.mutate({ operation, path, target, revision, sourceEntries, ...more })
}
/**
 * Maps each path to its display name and source kind, the two values most tests compare.
 */
const names = async () =>
  Object.fromEntries((await files.list()).map(file => [file.path, [file.displayName, file.sourceKind]]))

// The label ' 海报 ' loses its spaces and names the file in that node's folder. A bare node id as
// file name gives a 图片 name instead, and `plain.png` keeps its own. The upload takes "cat" from
// the Windows path but the ending from `up.png`, hence `cat.png`.
test('every file gets a name: its own, its path or its node', async () => {
  const node = 'b0a7c1de-0000-4000-8000-000000000001'
  const canvas = { quorvexCanvas: true, nodes: [{ id: node, data: { label: ' 海报 ' } }], edges: [] }
  await files.upsert('board.json', 'application/json', Buffer.from(JSON.stringify(canvas)))
  await write(`assets/${node}/x.png`)
  await write('plain.png')
  await write(`${node}.png`)
  await write('up.png', { originalName: 'C:\\pictures\\cat.jpg', sourceKind: 'upload' })
  expect(await names()).toEqual({
    'board.json': ['board.json', 'legacy'],
    [`assets/${node}/x.png`]: [expect.stringMatching(/^海报_\d{8}_\d{3}\.png$/), 'legacy'],
    'plain.png': ['plain.png', 'legacy'],
    [`${node}.png`]: [expect.stringMatching(/^图片_\d{8}_\d{3}\.png$/), 'legacy'],
    'up.png': ['cat.png', 'upload'],
  })
  // The original name keeps its own ending, unlike the display name; just the directories are cut
  // off.
  expect(await files.stat('up.png')).toMatchObject({ originalName: 'cat.jpg' })
})

// Text can be written before the canvas that holds its node. Until then the display name is empty,
// not a guess from the path; the listing after the save has the node's label in it.
test('the text of a new node is named after it once its canvas has been saved', async () => {
  const path = 'assets/new/content.md'
  await files.upsert(path, 'text/markdown', Buffer.from(''))
  expect((await files.locate(path)).displayName).toBe('')
  const canvas = { quorvexCanvas: true, nodes: [{ id: 'new', data: { label: '开场白' } }], edges: [] }
  await files.upsert('board.json', 'application/json', Buffer.from(JSON.stringify(canvas)))
  expect((await names())[path]).toEqual([expect.stringMatching(/^开场白_\d{8}_\d{3}\.md$/), 'legacy'])
})

test('results with one title are numbered on, also after one of them has gone', async () => {
  const generatedName = { title: '猫', createdAt: '2026-01-02T00:00:00Z', operation: '' }
  // Writes a result and takes the running number from its display name, so 猫_…_001.png would give
  // 1.
  const numberOf = async (path: string) =>
    Number(/_(\d+)\.png$/.exec((await write(path, { generatedName })).displayName)![1])
  const first = await numberOf('1.png')
  await files.removeTree('1.png')
  // The first file is gone by now, yet its number isn't given out again.
  expect(await numberOf('2.png')).toBe(first + 1)
})

test('names follow a move only where nobody chose them; copies keep names and tags', async () => {
  await write('a/1.png')
  await write('a/2.png')
  const { revision, nameRevision } = await files.stat('a/2.png')
  const renamed = { path: 'a/2.png', revision, nameRevision, displayName: 'Chosen' }
  await files.renameAsset('', renamed)
  // The same request fails the second time because the first renewed the name revision. The
  // content revision stays as it was, which is why the tag change below can still use it.
  await expect(files.renameAsset('', renamed)).rejects.toMatchObject({ status: 409 })
  const tags = ['builtin:scene']
  await files.changeAssetTags('', { operation: 'assign', path: 'a/2.png', revision, tags })

  // 1.png had no chosen name and becomes 3.png, while "Chosen" stays with its file through the
  // move to 4.png. The folder is copied after both moves, so `b` repeats the new paths.
  await change('rename', 'a/1.png', 'a/3.png')
  await change('rename', 'a/2.png', 'a/4.png')
  await change('copy', 'a', 'b')
  await change('copy', 'a/3.png', '5.png', { displayName: 'Mine' })
  expect(await names()).toEqual({
    '5.png': ['Mine.png', 'copy'],
    'a/3.png': ['3.png', 'legacy'],
    'a/4.png': ['Chosen.png', 'user'],
    'b/3.png': ['3.png', 'copy'],
    'b/4.png': ['Chosen.png', 'copy'],
  })
  const tagged = (await files.list()).filter(file => file.tags.length)
  expect(tagged.map(file => file.path)).toEqual(['a/4.png', 'b/4.png'])
  // The copy has the same tags under a revision of its own, so changing the tags of one leaves a
  // request for the other valid.
  expect(tagged[0]!.tagRevision).not.toBe(tagged[1]!.tagRevision)
})

// The targets are named by random UUIDs in a node's folder, so a name taken from the path or the
// node would show. Fox.png has to survive three copies in a row.
test('a copy in the folder of a node keeps its name, also through further copies and out again', async () => {
  const inNode = () => `assets/node/${crypto.randomUUID()}.png`
  const [first, second] = [inNode(), inNode()]
  await write('Fox.png')
  await change('copy', 'Fox.png', first)
  await change('copy', first, second)
  await change('copy', second, 'den/1.png')
  expect(Object.values(await names()).map(([name]) => name)).toEqual(Array(4).fill('Fox.png'))

  // as copies were named once
  await store.run('UPDATE workspace_files SET display_name = ? WHERE path = ?', lastSegment(first), first)
  // The stored name now equals the last part of the file's path, so it doesn't count as chosen and
  // the copy is named after its target.
  await change('copy', first, 'den/2.png')
  expect((await names())['den/2.png']).toEqual(['2.png', 'copy'])
})

// The check passes before the rename and throws on its second call, after the work is done. The
// old name must then still be there.
test('a change for an account that has gone is undone', async () => {
  await write('a.png')
  const { revision, nameRevision } = await files.stat('a.png')
  let calls = 0
  const assertCurrent = () => {
    if (++calls === 2) throw new Error('another account')
  }
  const rename = { path: 'a.png', revision, nameRevision, displayName: 'b' }
  await expect(files.renameAsset('', rename, assertCurrent)).rejects.toThrow('another account')
  expect(await names()).toMatchObject({ 'a.png': ['a.png', 'legacy'] })
})

// Each case is laid over a valid request for `a.png`, so the field it changes is what gets it
// refused. 角色 clashes with a built-in label and NIGHT with the project's "night". A system path
// gives 422 before any row is looked up, whereas a missing file gives 404.
test.each([
  [{ operation: 'assign', tags: ['builtin:scene', 'builtin:scene'] }, 422],
  [{ operation: 'assign', tags: ['nobody-knows-it'] }, 422],
  [{ operation: 'assign', tags: [], path: 'Settings/a.png' }, 422],
  [{ operation: 'assign', tags: [], path: 'gone.png' }, 404],
  [{ operation: 'create', label: '角色' }, 409],
  [{ operation: 'create', label: 'NIGHT' }, 409],
  [{ operation: 'create', label: ' ' }, 422],
  [{ operation: 'rename', id: 'builtin:scene', label: 'x' }, 422],
  [{ operation: 'remove', id: 'builtin:scene' }, 422],
  [{ operation: 'explode' }, 422],
])('the tag change %o is refused', async (asked, status) => {
  const { revision } = await write('a.png')
  await files.changeAssetTags('', { operation: 'create', label: 'night' })
  const given = { path: 'a.png', revision, tagRevision: '', ...asked }
  await expect(files.changeAssetTags('', given)).rejects.toMatchObject({ status })
})

test('a file of this device is imported', async () => {
  const source = join(directory, 'source.bin')
  writeFileSync(source, 'one')
  await files.importFile('a.png', 'image/png', source, undefined, { originalName: 'source.bin' })
  writeFileSync(source, 'two!')
  // The second import replaces the content, four bytes instead of three, but names no original
  // file, so the earlier `originalName` stays.
  expect(await files.importFile('a.png', 'image/png', source)).toMatchObject({
    size: 4,
    originalName: 'source.bin',
  })
})

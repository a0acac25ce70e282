/*
 * Runs renames, copies and removals through project.files.mutate() on a test project and then
 * reads back paths and texts, so index, contents and link rewriting are tested together. A change
 * must carry what the page last saw of its source, which seen() supplies. The helpers move() and
 * copy() fetch that view right before the change; a test about an old view has to take it earlier
 * and call mutate() itself. Refusals are told apart by status and wording.
 */
import { existsSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { resolveMarkdownPath } from '#creative-core/markdown/markdown-path'
import { Staging } from '#workspace-core/contents/staging'
import type { StagedFile } from '#workspace-core/contents/streamed-media'
import { refusal, useProject } from '#workspace-core/testing/project'

const project = useProject()
const { put, text, paths, onDisk, seen } = project

const move = async (path: string, target: string) =>
  project.files.mutate({ operation: 'rename', ...(await seen(path)), target })
const copy = async (path: string, target: string) =>
  project.files.mutate({ operation: 'copy', ...(await seen(path)), target })
const canvasWith = (url: string) => {
  const outputs = { out: { dataType: 'IMAGE', value: { url } } }
  const nodes = [{ id: 'n', position: { x: 0, y: 0 }, data: { outputs } }]
  return JSON.stringify({ quorvexCanvas: true, nodes, edges: [], viewport: { x: 0, y: 0, zoom: 1 } })
}

/** Every link of a document, as the path that it means and whether a file is there. */
async function links(path: string) {
  const files = await paths()
  // The first group takes an address in angle brackets, which may hold spaces and parentheses; the
  // second takes a bare one and ends at the first closing parenthesis.
  return [...(await text(path)).matchAll(/\]\((?:<([^>]+)>|([^)]+))/g)].map(([, quoted, plain]) => {
    const target = resolveMarkdownPath((quoted ?? plain)!, path)!
    return [target, files.includes(target)]
  })
}

test('documents in a moved or copied folder keep their links, whatever the names', async () => {
  // Names that are easily damaged: spaces, brackets, a combining accent, an emoji, a `#`, and two
  // that differ in case alone. Each file holds its own name as text, so a mix-up of two files
  // shows when they are read back.
  const names = ['图片 (1).png', 'é [x].png', 'e\u0301.png', '🎬 #1.png', 'A.png', 'a.png']
  for (const name of names) await put(`笔记/图/${name}`, name, 'image/png')
  await put('outside.png', 'o', 'image/png')
  const addresses = [...names.map(name => `图/${name}`), '../outside.png', 'b.md']
  // A bare `#` would start a fragment and cut the address short, hence %23.
  await put('笔记/a.md', addresses.map(address => `![](<${address.replace('#', '%23')}>)`).join('\n'))
  await put('笔记/b.md', '[a](a.md)')
  expect((await links('笔记/a.md')).filter(([, found]) => !found)).toEqual([])

  // The copy goes first because the move takes the source away. From archive/2024/copy the
  // project's root is three folders up instead of one, so the link to outside.png has to change,
  // while links inside the folder still fit.
  await copy('笔记', 'archive/2024/copy')
  await move('笔记', 'archive/2025 (x)/新')
  for (const folder of ['archive/2024/copy', 'archive/2025 (x)/新']) {
    const expected = [...names.map(name => `${folder}/图/${name}`), 'outside.png', `${folder}/b.md`]
    expect(await links(`${folder}/a.md`)).toEqual(expected.map(path => [path, true]))
    for (const name of names) expect(await text(`${folder}/图/${name}`)).toBe(name)
  }
  expect(existsSync(onDisk('笔记'))).toBe(false)
  expect((await paths()).filter(path => path.startsWith('笔记'))).toEqual([])
})

const character = JSON.stringify({ version: 1, items: [{ images: [{ path: 'pics/a.png' }] }] })
test.each([
  ['a canvas', 'board.json', canvasWith('pics/a.png'), '画布 board.json'],
  ['a document', 'notes/x.md', '![](../pics/a.png)', '文档 notes/x.md'],
  ['a character', 'assets/characters.json', character, '仍被角色使用'],
])('what %s uses stays in place until it no longer does', async (_kind, user, content, words) => {
  await put('pics/a.png', 'a', 'image/png')
  await put(user, content)
  // This view is taken once and used twice. The refused changes leave `pics` untouched, so the
  // same removal is still current when the user of the picture has let go of it.
  const removal = { operation: 'remove', ...(await seen('pics')) } as const
  for (const change of [
    () => move('pics', 'other'),
    () => project.files.mutate(removal),
    () => put('pics/a.png', 'b', 'image/png'),
  ])
    await expect(change()).rejects.toMatchObject(refusal(409, words))
  await copy('pics', 'other')
  await put(user, '"nothing"')
  await project.files.mutate(removal)
  expect(await paths()).not.toContain('pics/a.png')
})

test('a damaged canvas holds materials where they are, but not other canvases', async () => {
  // Cutting off the end makes the JSON unreadable but keeps the canvas mark at its start, so what
  // this canvas uses can't be known.
  await put('damaged.json', canvasWith('a.png').slice(0, -9))
  await put('board.json', canvasWith('b.png'))
  await put('a.png')
  await expect(move('a.png', 'b.png')).rejects.toMatchObject(refusal(409, '无法确认画布 damaged.json'))
  await move('board.json', 'mood.json')
  expect(await paths()).toContain('mood.json')
})

test('only what changed is read again to tell what is in use', async () => {
  for (let number = 0; number < 20; number++) await put(`c${number}.json`, canvasWith('other.png'))
  const putPicture = (text: string) => put('a.png', text, 'image/png')
  await putPicture('0')
  const read = vi.spyOn(JSON, 'parse')
  const countReads = async (work: () => Promise<unknown>) => {
    read.mockClear()
    await work()
    return read.mock.calls.filter(([json]) => String(json).includes('quorvexCanvas')).length
  }
  // Replacing a picture asks every canvas whether it uses it, so the first count is all 20. After
  // that a single canvas changes, and just that one is parsed again; parsing done by its own put()
  // is cleared before the next count.
  expect(await countReads(() => putPicture('1'))).toBe(20)
  await put('c3.json', canvasWith('third.png'))
  expect(await countReads(() => putPicture('2'))).toBe(1)
  read.mockRestore()
})

test('a move is refused into itself, onto others and from an old view', async () => {
  await put('a/x.txt')
  await put('b/x.txt')
  await expect(move('a', 'a/inside')).rejects.toMatchObject(refusal(422, '目标路径无效'))
  await expect(move('a', 'b')).rejects.toMatchObject(refusal(409, '目标文件已存在'))
  // Nothing exists at this target itself; it is refused because b/x.txt, a file, would have to be
  // a folder.
  await expect(move('a', 'b/x.txt/a')).rejects.toMatchObject(refusal(409, '目标文件已存在'))
  const old = await seen('a')
  await put('a/x.txt', 'newer')
  await expect(project.files.mutate({ operation: 'rename', ...old, target: 'c' })).rejects.toMatchObject(
    refusal(409),
  )
  expect(await paths()).toEqual(['a/x.txt', 'b/x.txt'])
})

test('a batch of copies is made whole or not at all', async () => {
  await put('a.txt')
  const { revision } = await seen('a.txt')
  const batch = (...targets: string[]) =>
    project.files.mutate({
      operation: 'copy',
      path: 'a.txt',
      copies: targets.map(target => ({ path: 'a.txt', target, revision: revision! })),
    })
  // The first target of each of these batches is free, so a copy made before the whole batch was
  // checked would show up in the paths below. A repeated target gives 422, one inside another
  // gives 409, and 101 copies are one over the limit.
  await expect(batch('b.txt', 'a.txt')).rejects.toMatchObject(refusal(422))
  await expect(batch('b.txt', 'b.txt')).rejects.toMatchObject(refusal(422))
  await expect(batch('b.txt', 'b.txt/c')).rejects.toMatchObject(refusal(409))
  await expect(batch(...Array.from({ length: 101 }, (_, at) => `${at}`))).rejects.toMatchObject(refusal(422))
  expect(await paths()).toEqual(['a.txt'])
  const { entries } = await batch('b.txt', 'c/d.txt')
  expect([entries!.map(entry => entry.path), await text('c/d.txt')]).toEqual([['b.txt', 'c/d.txt'], 'a.txt'])
})

test('a canvas is copied only as an independent one', async () => {
  await put('a/board.json', canvasWith('x.png'))
  await expect(copy('a', 'b')).rejects.toMatchObject(refusal(409, '画布副本必须独立'))
  const source = await seen('a')
  // Another node id is what makes this canvas differ from its source.
  const independent = JSON.parse(canvasWith('x.png').replace('"n"', '"other"'))
  const canvasCopies = [{ ...source.sourceEntries[0]!, canvas: independent }]
  await project.files.mutate({ operation: 'copy', ...source, target: 'b', canvasCopies })
  expect(JSON.parse(await text('b/board.json'))).toMatchObject({ nodes: [{ id: 'other' }] })
})

test('copying and hashing are done before the transaction', async () => {
  const during: boolean[] = []
  for (const name of ['stream', 'copy'] as const) {
    const original = Staging.prototype[name] as (...values: unknown[]) => Promise<StagedFile>
    // A plain function, not an arrow, because the original method needs the Staging instance as
    // `this`.
    vi.spyOn(Staging.prototype, name).mockImplementation(function (this: Staging, ...values: unknown[]) {
      during.push(project.database.isTransaction())
      return original.apply(this, values)
    })
  }
  onTestFinished(() => void vi.restoreAllMocks())
  await project.putPlain('a/x.bin')
  await copy('a', 'b')
  await move('a', 'c')
  // The exact list also fails when nothing was staged at all, which a check for the absence of
  // `true` would let pass.
  expect(during).toEqual([false, false, false])
})

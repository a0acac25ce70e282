/*
 * Checks when a file may go to the trash and when the removal is refused because something still
 * uses it. Each test fills a project with documents, canvases or characters that name the file,
 * then sends the remove change with what was last seen of the path. A refusal is a 409 whose words
 * name the user.
 */
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { refusal, useProject } from '#workspace-core/testing/project'

const project = useProject()
const { put, paths, seen, text } = project

/** As the user deletes it: it goes to the system's trash. */
const trash = async (path: string) =>
  project.files.mutate({ operation: 'remove', ...(await seen(path)), trash: true })
/**
 * A node's own fields come last and replace the default position and data.
 */
const canvasOf = (...nodes: { id: string; data?: object }[]) =>
  JSON.stringify({
    quorvexCanvas: true,
    nodes: nodes.map(node => ({ position: { x: 0, y: 0 }, data: {}, ...node })),
    edges: [],
    viewport: { x: 0, y: 0, zoom: 1 },
  })

test('documents whose contents are gone hold nobody up, and can be removed', async () => {
  await put('one.md', '![](pic.png)')
  await put('two.md', 'two')
  const blobs = join(project.folder, 'projects/local/_blobs')
  // Only the bytes go; the index still has its rows.
  for (const blob of readdirSync(blobs)) rmSync(join(blobs, blob))
  await put('pic.png', 'a', 'image/png')
  await put('three.md')
  await put('three.md', 'written further')
  expect(await text('three.md')).toBe('written further')
  // Overwrites a picture that `one.md` names while that document can't be read.
  await put('pic.png', 'b', 'image/png')
  for (const path of ['one.md', 'two.md', 'pic.png']) await trash(path)
  expect(await paths()).toEqual(['three.md'])
})

const gone = '1ca66226-0000-4000-8000-000000000001'
const other = '1ca66226-0000-4000-8000-000000000002'
/**
 * Both paths lie in a folder named after the node's id, which is how they are tied to it.
 */
const left = `assets/${gone}/x.png`
const body = `assets/${gone}/content.md`

test('what a deleted node has left holds nothing, and can be deleted', async () => {
  await put('pics/a.png', 'a', 'image/png')
  await put(body, '![](../../pics/a.png) ![](x.png)')
  await put(left)
  await put(`assets/${other}/content.md`, `![](../${gone}/x.png)`) // left as well
  await put('board.json', canvasOf({ id: gone }))
  for (const path of ['pics/a.png', left, body]) await expect(trash(path)).rejects.toMatchObject(refusal(409))
  await put('board.json', canvasOf())
  // `pics/a.png` goes first, while the text that shows it is still there: with its node off the
  // canvas, that text no longer counts as a user. Nor does the other node's text, which names
  // `x.png`.
  for (const path of ['pics/a.png', left, body]) await trash(path)
  expect(await paths()).toEqual([`assets/${other}/content.md`, 'board.json'])
})

const picture = (url: string) => ({ outputs: { out: { dataType: 'IMAGE', value: { url } } } })
// Each case gives the user, the files that make it one, and words the refusal must contain. No
// canvas here has the node itself, so only the named user holds the file. The cut canvas keeps its
// beginning but no longer parses, and what can't be read must refuse too.
test.each<[string, Record<string, string>, string]>([
  ['a copy on another canvas', { 'two.json': canvasOf({ id: 'n', data: picture(left) }) }, '画布 two.json'],
  ['any node that names it', { 'two.json': canvasOf({ id: 'n', data: { plugIn: [left] } }) }, 'two.json'],
  ['a document', { 'notes/a.md': `![](../${left})` }, '文档 notes/a.md'],
  ['a text that a document leads to', { 'a.md': `[more](${body})`, [body]: '![](x.png)' }, `文档 ${body}`],
  [
    'a character',
    { 'assets/characters.json': JSON.stringify({ version: 1, items: [{ images: [{ path: left }] }] }) },
    '仍被角色使用',
  ],
  ['characters that can’t be read', { 'assets/characters.json': 'Mia' }, '角色无法读取'],
  ['a canvas that can’t be read', { 'two.json': canvasOf().slice(0, -4) }, '无法确认画布 two.json'],
])('what a deleted node has left stays for %s', async (_user, files, words) => {
  await put(left)
  for (const [path, content] of Object.entries(files)) await put(path, content)
  await expect(trash(left)).rejects.toMatchObject(refusal(409, words))
  // A refused removal must leave the file listed.
  expect(await paths()).toContain(left)
})

test('it stays for a running job as well', async () => {
  await put(left)
  // The hook names the folder, not the file, and nothing else in the project uses it.
  project.files.hooks.canvasCleanupReferences = () => [`assets/${gone}`]
  await expect(trash(left)).rejects.toMatchObject(refusal(409, '任务'))
})

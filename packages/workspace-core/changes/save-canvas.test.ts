/*
 * Saves one canvas from pages that all started from the same content and revision, and checks what
 * ends up stored. A page whose revision is still current replaces the file; a later one is joined
 * with it or refused. The remaining tests cover saves without a change, invalid input, and files
 * damaged behind the index.
 */
import { rmSync, truncateSync } from 'node:fs'
import { expect, test } from 'vitest'
import { refusal, useProject } from '#workspace-core/testing/project'

const project = useProject()

const node = (id: string, data: object = {}) => ({ id, position: { x: 0, y: 0 }, data })
const canvas = (...nodes: object[]) => ({
  quorvexCanvas: true,
  nodes,
  edges: [],
  viewport: { x: 0, y: 0, zoom: 1 },
})
const start = canvas(node('a', { label: '1' }), node('b'))

/** Two pages open the same canvas. */
async function openTwice() {
  await project.put('board.json', JSON.stringify(start), 'application/json')
  const { revision } = await project.files.stat('board.json')
  // Leaving out `presented` sends the revision from opening, however many saves came since, which
  // is how a page falls behind. The base is `start` in either case.
  const save = (changed: object, presented: string | null | undefined = revision) =>
    project.files.mutate({
      operation: 'saveCanvas',
      path: 'board.json',
      revision: presented,
      base: start,
      canvas: changed,
    })
  return { revision, save }
}
const stored = async () => JSON.parse(await project.text('board.json'))

test('two pages that change different nodes both keep their work', async () => {
  const { revision, save } = await openTwice()
  const first = await save(canvas(node('a', { label: '2' }), node('b')))
  expect(first).toMatchObject({ merged: false, revision: expect.not.stringMatching(revision) })
  // This page still sends label '1' for `a`, the same as its base, so it counts as unchanged and
  // the stored '2' survives.
  const second = await save(canvas(node('a', { label: '1' }), node('b', { text: 'x' }), node('c')))
  expect(second.merged).toBe(true)
  expect(second.canvas).toEqual(await stored())
  expect((await stored()).nodes).toEqual([node('a', { label: '2' }), node('b', { text: 'x' }), node('c')])
})

test('the same field changed twice is refused, and nothing is overwritten', async () => {
  const { save } = await openTwice()
  await save(canvas(node('a', { label: '2' }), node('b')))
  const before = await project.text('board.json')
  // Base '1', stored '2' and incoming '3' can't be joined.
  await expect(save(canvas(node('a', { label: '3' }), node('b')))).rejects.toMatchObject(
    refusal(409, '请刷新页面后继续'),
  )
  expect(await project.text('board.json')).toBe(before)
})

test('many pages that save at the same moment are all joined', async () => {
  const { save } = await openTwice()
  const ids = Array.from({ length: 30 }, (_, number) => `new${number}`)
  // All thirty present the same revision, so once one is stored the others have to be merged. The
  // order of arrival is open, hence the sorting on both sides.
  await Promise.all(ids.map(id => save(canvas(...start.nodes, node(id)))))
  expect((await stored()).nodes.map((item: { id: string }) => item.id).sort()).toEqual([
    'a',
    'b',
    ...ids.toSorted(),
  ])
})

test('saving what is stored writes nothing; what is no canvas is refused', async () => {
  const { save } = await openTwice()
  const { revision } = await save(canvas(node('a'), node('b')))
  // Getting the presented revision back shows that no write took place, since a write hands out a
  // new one.
  expect(await save(canvas(node('a'), node('b')), revision)).toMatchObject({ revision, merged: false })
  await expect(save({ nodes: [] })).rejects.toMatchObject(refusal(422, '画布保存数据无效'))
  const content = JSON.stringify(start)
  const write = (path: string, presented: string | null) =>
    project.files.mutate({ operation: 'write', path, revision: presented, content, encoding: 'text' })
  // Even the current revision doesn't let a plain write replace a canvas, while the same content
  // may go to a new path.
  await expect(write('board.json', revision)).rejects.toMatchObject(refusal(409, '画布保存已升级'))
  await write('other.json', null)
  // The file now has another revision, so the save must merge and fails to parse what is stored.
  await project.put('board.json', 'broken')
  await expect(save(start)).rejects.toMatchObject(refusal(409, '画布文件格式无效'))
  await project.files.removeTree('board.json')
  await expect(save(start)).rejects.toMatchObject(refusal(409, '删除或改名'))
})

test('a canvas that was damaged on the disk is made whole by the page that has it open', async () => {
  // The file is deleted, cut to 30 bytes, or emptied. The index isn't told, so the revision from
  // opening still counts as current.
  for (const damage of [
    rmSync,
    (file: string) => truncateSync(file, 30),
    (file: string) => truncateSync(file),
  ]) {
    const { save } = await openTwice()
    damage((await project.files.locate('board.json')).diskPath!)
    // A foreign revision calls for a merge, and neither damaged nor missing content can be parsed
    // for one.
    await expect(save(start, 'of another writer')).rejects.toMatchObject(refusal(409))
    const changed = canvas(node('a', { label: 'kept' }))
    // With the matching revision the stored text is never parsed, so the page's canvas is written
    // as it is.
    expect(await save(changed)).toMatchObject({ merged: false })
    expect(await stored()).toMatchObject(changed)
  }
})

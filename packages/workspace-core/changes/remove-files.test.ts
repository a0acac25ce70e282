/*
 * Runs removals and tree replacements on the project from `useProject`, and checks the refusals
 * along with the paths that are left. In the first two tests the refusals come first and one
 * removal succeeds at the end, so the final path list also shows that the refused attempts deleted
 * nothing. The later tests present outdated revisions on purpose.
 */
import { expect, test } from 'vitest'
import { refusal, useProject } from '#workspace-core/testing/project'

const project = useProject()
const { put, paths, seen } = project

const canvasOf = (...ids: string[]) => JSON.stringify(canvasWith(ids))
const canvasWith = (ids: string[]) => {
  const nodes = ids.map(id => ({ id, position: { x: 0, y: 0 }, data: {} }))
  return { quorvexCanvas: true, nodes, edges: [], viewport: { x: 0, y: 0, zoom: 1 } }
}
/**
 * Takes the list revision right before asking, so a refusal here comes from the folders or hooks
 * and not from a stale list.
 */
const removeCanvas = async (path: string, ...directories: string[]) => {
  const { filesRevision } = await project.files.listSnapshot()
  const canvasCleanup = { directories, filesRevision }
  return project.files.mutate({ operation: 'remove', ...(await seen(path)), canvasCleanup })
}

test('a canvas takes along the folders that only its nodes used', async () => {
  await put('one.json', canvasOf('a', 'b'))
  await put('two.json', canvasOf('b'))
  await put('assets/a/x.png')
  await put('assets/b/x.png')
  // Node `b` is also in `two.json`, so the whole request is refused, although `assets/a` alone
  // would be free to go, as the last removal shows.
  await expect(removeCanvas('one.json', 'assets/a', 'assets/b')).rejects.toMatchObject(
    refusal(409, 'two.json'),
  )
  // `notes` isn't of the form `assets/<name>`, so it is refused before any file is looked at.
  await expect(removeCanvas('one.json', 'notes')).rejects.toMatchObject(refusal(422, '目录无效'))
  project.files.hooks.canvasCleanupReferences = () => ['assets/a']
  await expect(removeCanvas('one.json', 'assets/a')).rejects.toMatchObject(refusal(409, '活跃任务'))
  // Left in place, the hook would refuse the next removal as well.
  project.files.hooks.canvasCleanupReferences = undefined
  await removeCanvas('one.json', 'assets/a')
  expect(await paths()).toEqual(['assets/b/x.png', 'two.json'])
})

test('and those of nodes that had left it', async () => {
  // Neither canvas has nodes now: `a` is remembered by `one.json` alone, `b` by both, and `c` by
  // none.
  await put('one.json', JSON.stringify({ ...canvasWith([]), formerNodes: { a: true, b: true } }))
  await put('two.json', JSON.stringify({ ...canvasWith([]), formerNodes: { b: true } })) // a copy
  for (const path of ['assets/a/x.png', 'assets/b/x.png', 'assets/c/x.png']) await put(path)
  for (const folder of ['assets/b', 'assets/c'])
    await expect(removeCanvas('one.json', folder)).rejects.toMatchObject(refusal(409, folder))
  await removeCanvas('one.json', 'assets/a')
  expect(await paths()).toEqual(['assets/b/x.png', 'assets/c/x.png', 'two.json'])
})

test('nothing goes when the project changed since the page looked', async () => {
  await put('one.json', canvasOf('a'))
  await put('assets/a/x.png')
  const { filesRevision } = await project.files.listSnapshot()
  // This changes the list after its revision was taken, while `seen` below is still fresh, so only
  // the list check can refuse.
  await put('new.txt')
  const canvasCleanup = { directories: ['assets/a'], filesRevision }
  await expect(
    project.files.mutate({ operation: 'remove', ...(await seen('one.json')), canvasCleanup }),
  ).rejects.toMatchObject(refusal(409, '项目文件已更新'))
  expect(await paths()).toHaveLength(3)
})

test('a set of installed files is replaced at once, and only the set that was seen', async () => {
  const file = (path: string) => ({ path, mime: 'text/plain', bytes: Buffer.from(path) })
  const install = (expected: { path: string; revision: string }[], ...files: string[]) =>
    project.files.replaceTree('skills/x', files.map(file), { expected })
  await install([], 'skills/x/a.md', 'skills/x/b/c.md')
  await expect(install([], 'skills/x/d.md')).rejects.toMatchObject(refusal(409, '请重新确认后再安装'))
  const { sourceEntries } = await seen('skills/x')
  // One path outside the folder, two that differ only in case, and a file where another needs a
  // folder.
  for (const conflict of [['skills/y/a'], ['skills/x/A', 'skills/x/a'], ['skills/x/a', 'skills/x/a/b']])
    await expect(install(sourceEntries, ...conflict)).rejects.toMatchObject(refusal(422, '路径冲突'))
  await install(sourceEntries, 'skills/x/d.md')
  expect(await paths()).toEqual(['skills/x/d.md'])
  const stale = { path: 'skills/x/d.md', revision: 'old' }
  await expect(project.files.removeTree('skills/x', '', stale)).rejects.toMatchObject(refusal(409))
  expect(await project.files.removeTree('skills/x')).toEqual({ removed: 1 })
})

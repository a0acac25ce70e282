/*
 * Checks what must hold before canvases and their nodes' folders are deleted. Canvas bytes are
 * first read into nodes and former ids; the folders to remove are then held against kept canvases,
 * running jobs, documents and saved characters. `cleanUp` sets up one removed and one kept canvas,
 * and its callers override what they are about. The last two tests ask which folders can go and
 * whether a single file is in use.
 */
import { expect, test } from 'vitest'
import {
  assertCanvasCleanupSafe,
  canvasCleanupDocument,
  isFileUsed,
  unusedNodeFolders,
} from './canvas-cleanup.ts'

const encode = (text: string) => new TextEncoder().encode(text)

test('tells canvases from other files', () => {
  const nodes = [{ id: 'a' }]
  const canvas = { quorvexCanvas: true, nodes, formerNodes: { b: true } }
  expect(canvasCleanupDocument(encode(JSON.stringify(canvas)), 'a')).toEqual({
    path: 'a',
    nodes,
    formerNodes: ['b'],
  })
  // Broken text without the canvas marker is simply no canvas; once the marker is there, as in the
  // next test, broken text is an error.
  for (const text of ['{', '[]', '{"quorvexCanvas":false}'])
    expect(canvasCleanupDocument(encode(text), 'a')).toBeUndefined()
})

// The bytes 0xb0 0xa1 are not valid UTF-8. They sit in a field that has nothing to do with nodes,
// and the canvas is refused all the same.
test.each([
  ['a broken canvas', encode('{"quorvexCanvas": true,'), '文件引用'],
  [
    'another encoding',
    new Uint8Array([...encode('{"quorvexCanvas":true,"nodes":[],"t":"'), 0xb0, 0xa1, ...encode('"}')]),
    '字符编码',
  ],
  ['repeated ids', encode('{"quorvexCanvas":true,"nodes":[{"id":"a"},{"id":"a"}]}'), '节点归属'],
  ['no nodes', encode('{"quorvexCanvas":true}'), '节点归属'],
])('refuses %s', (_case, bytes, message) => {
  expect(() => canvasCleanupDocument(bytes, 'c.json')).toThrow(
    `无法确认画布 c.json 的${message}，画布与素材均未删除`,
  )
})

/** Removes old.json, whose node "a" has the folder assets/a, from a project with these other files. */
function cleanUp(files: Record<string, string>, kept: { id: string; data?: unknown }[] = [], more = {}) {
  // `more` is spread last, so it can replace any of these defaults, such as `directories`.
  return assertCanvasCleanupSafe({
    directories: ['assets/a'],
    removedFiles: new Set(['old.json']),
    canvases: [
      { path: 'old.json', nodes: [{ id: 'a', data: { textPath: 'assets/a/content.md' } }] },
      { path: 'kept.json', nodes: kept },
    ],
    files: ['old.json', 'kept.json', ...Object.keys(files)].map(path => ({ path, mime: '' })),
    scope: { owner: 'u', project: 'p', defaultProject: 'p' },
    readText: path => {
      // Stands for a text that can't be read. The two canvases are listed without a text, so
      // reading them through here would throw as well.
      if (files[path] === undefined) throw new Error('missing')
      return files[path]
    },
    ...more,
  })
}

test('lets go what nothing else uses', async () => {
  // None of this is a use of assets/a: its own content.md goes with it, "assets/ab" only begins
  // alike, the address names project q instead of p, and the job runs in assets/b.
  await cleanUp(
    {
      'assets/a/content.md': '![x](x.png)',
      'notes.md': '![x](assets/ab/x.png)',
      'assets/characters.json': '{}',
    },
    [
      {
        id: 'b',
        data: {
          label: 'assets' + '/b/x.png',
          other: '/api/imagine/workspace/files?path=assets/a/x&project=q',
        },
      },
    ],
    { activePaths: ['assets/b'] },
  )
  // The kept node "a" is no obstacle while no folder is to be removed; with assets/a in the list
  // the same node leads to a refusal.
  await cleanUp({}, [{ id: 'a' }], { directories: [] })
})

// Job paths match in any case and in both directions, so "Assets/A/x" and "assets" both hold
// assets/a, while a folder to remove must be written exactly as the node's id. Whatever can't be
// read or resolved is refused too, since a use might be hidden there.
test.each<[string, Parameters<typeof cleanUp>, string]>([
  ['a folder of another canvas', [{}, [], { directories: ['assets/b'] }], '不属于本次删除的画布'],
  ['a folder by another case', [{}, [], { directories: ['assets/A'] }], '不属于本次删除的画布'],
  ['a running job', [{}, [], { activePaths: ['Assets/A/x'] }], '活跃任务'],
  ['a job on all assets', [{}, [], { activePaths: ['assets'] }], '活跃任务'],
  ['a job without a path', [{}, [], { activePaths: ['../x'] }], '无法确认活跃任务'],
  ['a node of the same id', [{}, [{ id: 'a' }]], '保留画布 kept.json 的节点'],
  ['a kept node', [{}, [{ id: 'b', data: { modelPath: 'assets/a/x.glb' } }]], '保留画布 kept.json 使用'],
  [
    'a text deep in a node',
    [{}, [{ id: 'b', data: { my: [{ file: 'assets/a/x' }] } }]],
    '保留画布 kept.json 使用',
  ],
  ['a document', [{ 'notes/b.md': '<img src="../assets/a/x.png">' }], '文档 notes/b.md 使用'],
  ['a text that is not listed', [{}, [{ id: 'b', data: { textPath: 'gone.md' } }]], '无法确认文档 gone.md'],
  [
    'a character',
    [{ 'assets/characters.json': '{"items":[{"images":[{"path":"assets/a/x.png"}]}]}' }],
    'characters.json 使用',
  ],
  ['characters that can’t be read', [{ 'assets/characters.json': '{' }], '无法确认文档'],
])('refuses for %s', async (_case, input, message) => {
  const failed = expect(cleanUp(...input)).rejects
  await failed.toMatchObject({
    status: 409,
    message: expect.stringMatching(`${message}.*，画布与素材均未删除$`),
  })
})

// Node "k" uses a picture in assets/b, so that folder stays. Its text links to "../c/x.png", which
// from assets/b means assets/c/x.png, so assets/c stays as well and only assets/a is left.
test('finds the folders that can go; what a kept one links to stays with it', async () => {
  const texts: Record<string, string> = { 'assets/b/content.md': '![x](../c/x.png)' }
  const folders = await unusedNodeFolders({
    directories: ['assets/a', 'assets/b', 'assets/c'],
    removedFiles: new Set(['old.json']),
    canvases: [
      { path: 'old.json', nodes: ['a', 'b', 'c'].map(id => ({ id })) },
      { path: 'kept.json', nodes: [{ id: 'k', data: { picture: 'assets/b/y.png' } }] },
    ],
    files: Object.keys(texts).map(path => ({ path, mime: '' })),
    scope: { owner: 'u', project: 'p', defaultProject: 'p' },
    readText: path => texts[path]!,
  })
  expect(folders).toEqual(['assets/a'])
})

// The first row has two near misses: another film in the same folder, and "old.mp4" linked from
// assets/b, where it means assets/b/old.mp4. In the last row "../a/old.mp4" leads from there to
// the film itself.
test.each<[string, boolean, unknown, string]>([
  ['nothing but its own node', false, 'assets/a/new.mp4', '![x](old.mp4)'],
  ['another node', true, '/api/imagine/workspace/files?path=assets/a/old.mp4', ''],
  ['a document', true, '', '[the film](../a/old.mp4)'],
])('tells whether a film is used: by %s', async (_case, expected, data, text) => {
  const users = {
    canvases: [{ path: 'c.json', nodes: [{ id: 'a' }, { id: 'b', data: { film: data } }] }],
    files: [{ path: 'assets/b/content.md', mime: '' }],
    scope: {
      ownerMode: 'local',
      origin: 'http://workspace.invalid',
      owner: 'u',
      project: 'p',
      defaultProject: 'p',
    },
    readText: () => text,
  }
  expect(await isFileUsed('assets/a/old.mp4', users)).toBe(expected)
})

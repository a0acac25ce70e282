/*
 * Checks how `prepareCanvasCopies` turns a request into the contents of copied canvases, and with
 * which status it refuses. A small folder in memory serves all cases: `entries` is its tree,
 * `files` holds the contents, and `prepare` feeds both in with a request. The copies in `good`
 * pass; most refusals change them or their snapshot in one point.
 */
import { expect, test } from 'vitest'
import { prepareCanvasCopies, type CanvasCopyRequest } from './canvas-copies.ts'

/**
 * The prefix goes into node and edge ids alike, so canvases with different prefixes share none,
 * and two with the same prefix clash.
 */
const canvas = (prefix: string, data = {}) => ({
  quorvexCanvas: true,
  viewport: { x: 0, y: 0, zoom: 1 },
  nodes: [
    { id: `${prefix}1`, type: 'remote-imageGenerationNode', position: { x: 0, y: 0 }, data },
    { id: `${prefix}2`, type: 'remote-audioNode', position: { x: 0, y: 0 }, data },
  ],
  edges: [{ id: `${prefix}e`, source: `${prefix}1`, target: `${prefix}2`, selected: true }],
})
const files: Record<string, unknown> = {
  'd/a.json': canvas('a'),
  'd/b.JSON': canvas('b'),
  'd/c.json': { some: 'data' },
}
const entries = [
  { path: 'd', mime: 'inode/directory', revision: '0' },
  ...Object.keys(files).map(path => ({ path, mime: 'application/json', revision: '1' })),
  { path: 'd/broken.json', mime: 'application/json', revision: '1' },
]
/**
 * `d/broken.json` is not in `files`, so it reads as `{`. Text that doesn't parse counts as no
 * canvas and must not stop the copying.
 */
const prepare = (request: CanvasCopyRequest, limit = 10_000) =>
  prepareCanvasCopies(
    entries,
    request,
    path => new TextEncoder().encode(JSON.stringify(files[path]) ?? '{'),
    limit,
  )

const copyOf = (path: string, prefix: string) => ({
  path,
  revision: '1',
  canvas: canvas(prefix, { taskRequestId: 't', prompt: 'x' }),
})
const good = [copyOf('d/a.json', 'x'), copyOf('d/b.JSON', 'y')]

test('gives each canvas’s copy without the job of its original', async () => {
  const contents = await prepare({ canvasCopies: good, sourceEntries: entries })
  expect([...contents.keys()]).toEqual(['d/a.json', 'd/b.JSON'])
  const copy = JSON.parse(new TextDecoder().decode(contents.get('d/a.json')))
  // Both nodes came with a `taskRequestId`, but only the first has a generating type; the audio
  // node's data stays whole.
  expect(copy.nodes.map((node: { data: object }) => node.data)).toEqual([
    { prompt: 'x' },
    { taskRequestId: 't', prompt: 'x' },
  ])
  expect(copy.edges[0]).not.toHaveProperty('selected')
})

// Without its first entry the snapshot has four entries against five, hence 409. Accepted ids
// count as taken, so a second copy with prefix `x` clashes with the first. Version 2 gets past
// `validCanvas` and fails only in `persistentCanvas`, whose error becomes a 422.
test.each<[string, CanvasCopyRequest, number]>([
  ['no copies', {}, 409],
  ['an empty list', { canvasCopies: [], sourceEntries: entries }, 422],
  ['no snapshot', { canvasCopies: good }, 422],
  ['an old snapshot', { canvasCopies: good, sourceEntries: entries.slice(1) }, 409],
  ['one canvas left out', { canvasCopies: good.slice(1), sourceEntries: entries }, 409],
  ['an old revision', { canvasCopies: [{ ...good[0], revision: '0' }], sourceEntries: entries }, 409],
  [
    'one canvas twice',
    { canvasCopies: [good[0], { ...good[1], path: 'd/a.json' }], sourceEntries: entries },
    422,
  ],
  ['ids of the source', { canvasCopies: [good[0], copyOf('d/b.JSON', 'a')], sourceEntries: entries }, 422],
  ['ids of another copy', { canvasCopies: [good[0], copyOf('d/b.JSON', 'x')], sourceEntries: entries }, 422],
  ['a source that is no canvas', { canvasCopies: [copyOf('d/c.json', 'z')], sourceEntries: entries }, 422],
  [
    'a broken copy',
    { canvasCopies: [{ ...good[0], canvas: { ...canvas('x'), schemaVersion: 2 } }], sourceEntries: entries },
    422,
  ],
])('refuses %s', async (_case, request, status) => {
  await expect(prepare(request)).rejects.toMatchObject({ status })
})

test('refuses a copy that is too large', async () => {
  await expect(prepare({ canvasCopies: good, sourceEntries: entries }, 100)).rejects.toMatchObject({
    status: 413,
  })
})

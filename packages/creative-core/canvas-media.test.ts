/*
 * Checks how finished generation results land on a canvas, in an open document and in stored
 * files. Shared fixtures give a node "n" that waits for request "job", and a delivery of three
 * pictures for it; the cases vary one or the other and then look at the document. A delivery
 * changes the document in place and answers whether the results belong there, so some cases
 * deliver twice, or compare with a clone, to show that nothing more changes. The last test sends
 * the same placement through in-memory file access.
 */
import { describe, expect, test } from 'vitest'
import type { JsonRecord } from '#contracts/json'
import type { CanvasNode, CanvasPoint } from './canvas-document.ts'
import { applyCanvasMedia, patchCanvasMediaFiles } from './canvas-media-delivery.ts'
import type { CanvasMediaPlacement } from './canvas-media.ts'

const output = (url: string, dataType = 'IMAGE') => ({ dataType, value: { url, mimeType: 'image/png' } })
/**
 * The node lies in a group at (100, 10), so its own position (1, 2) means (101, 12) on the board.
 * Results start at x 861 = 101 + 760. `data` is spread after the default request, so a case can
 * replace it.
 */
const canvas = (data: JsonRecord, type = 'remote-imageGenerationNode', more: object[] = []) => ({
  quorvexCanvas: true,
  viewport: { x: 0, y: 0, zoom: 1 },
  nodes: [
    { id: 'group', type: 'canvasGroup', position: { x: 100, y: 10 } },
    {
      id: 'n',
      type,
      position: { x: 1, y: 2 },
      parentNode: 'group',
      data: { taskRequestId: 'job', ...data } as JsonRecord,
    },
    ...more,
  ] as { id: string; position: object; data?: JsonRecord }[],
  edges: [],
})
/**
 * `other` is not one of the two download sources that `mediaValue` keeps, so the expected outputs
 * carry none.
 */
const items = ['1.png', '2.png', '3.png'].map(path => ({ path, mime: 'image/png', downloadSource: 'other' }))
const placement: CanvasMediaPlacement = {
  nodeId: 'n',
  requestId: 'job',
  kind: 'image',
  items,
  directory: 'assets/n',
}
/**
 * Skips the group and "n"; what remains are the nodes passed in `more`, then the added ones.
 */
const results = ({ nodes }: ReturnType<typeof canvas>) =>
  nodes.slice(2).map(({ id, position, data }) => [id, position, data?.label, data?.outputs])

// `taskOutputPath` equals the picture shown, so the first result may replace it. The reserved ids
// serve the second and third results; "group" is taken already and becomes "group-2".
test('the first result becomes the node’s output, the others stand beside it', () => {
  const document = canvas({
    label: ' Cat ',
    taskOutputPath: 'old.png',
    taskExtraNodeIds: ['x', 'group'],
    outputs: { image: output('old.png'), text: 1 },
  })
  expect(applyCanvasMedia(document, placement)).toBe(true)
  expect(document.nodes[1]!.data).toEqual({ label: ' Cat ', outputs: { image: output('1.png'), text: 1 } })
  expect(results(document)).toEqual([
    ['x', { x: 861, y: 12 }, 'Cat · 2', { image: output('2.png') }],
    ['group-2', { x: 1621, y: 12 }, 'Cat · 3', { image: output('3.png') }],
  ])
  // By now the node waits for nothing, but all three files are on the canvas, which still counts
  // as arrived.
  const before = structuredClone(document)
  expect(applyCanvasMedia(document, placement)).toBe(true)
  expect(document).toEqual(before)
})

// "mine.png" is neither the first result nor the output bound to the job, so all three results
// need nodes. The neighbour blocks x 861 at y 12; the next place there, 1621 + 12 = 1633, is
// farther than 861 + 520 = 1381 below the neighbour, where 520 = 100 + 380 + 40.
test('an output that the user replaced meanwhile stays, and the results cover none of its neighbours', () => {
  const neighbour = { id: 'next', position: { x: 900, y: 100 } }
  const replaced = { layerDecomposition: true, outputs: { image: output('mine.png') } }
  const document = canvas(replaced, undefined, [neighbour])
  expect(applyCanvasMedia(document, placement)).toBe(true)
  expect(document.nodes[1]!.data!.outputs).toEqual({ image: output('mine.png') })
  const [, ...added] = results(document)
  expect(added.map(([id, position, label]) => [id, position, label])).toEqual([
    ['job-result-1', { x: 861, y: 520 }, '# · 1'],
    ['job-result-2', { x: 1621, y: 520 }, '图层 1'],
    ['job-result-3', { x: 2381, y: 520 }, '图层 2'],
  ])
})

// Boxes of 640 by 380 stand 700 and 450 apart, so a row of three results fits in no gap between
// them. Later deliveries must also avoid the rows of earlier ones.
test('on a full board, the results of each node stay together near it, and cover nothing', () => {
  const nodes = Array.from({ length: 12 }, (_, index) => ({
    id: `n${index}`,
    type: 'remote-imageGenerationNode',
    position: { x: (index % 4) * 700, y: Math.floor(index / 4) * 450 },
    data: { taskRequestId: `job ${index}` },
  }))
  const document = { ...canvas({}), nodes: [...nodes] as CanvasNode[] }
  nodes.forEach(({ id: nodeId, position: { x, y }, data: { taskRequestId: requestId } }) => {
    // Positions from before the delivery; their number then marks where the appended nodes start.
    const placed = document.nodes.map(({ position }) => position)
    const items = [1, 2, 3, 4].map(number => ({ path: `${requestId}/${number}.png`, mime: 'image/png' }))
    applyCanvasMedia(document, { nodeId, requestId, kind: 'image', items })
    const added = document.nodes.slice(placed.length).map(({ position }) => position)
    expect(added).toEqual([0, 760, 1520].map(step => ({ x: added[0]!.x + step, y: added[0]!.y })))
    expect(added[0]!.x - x + added[0]!.y - y).toBeLessThan(4000)
    // Two boxes of this size overlap when their corners lie closer than 640 across and 380 down.
    const covers = (one: CanvasPoint) =>
      added.some(other => Math.abs(one.x - other.x) < 640 && Math.abs(one.y - other.y) < 380)
    expect(placed.filter(covers)).toEqual([])
  })
})

// `assets/n/x` is neither a node's own folder nor that of a remade part, so it leads to no node,
// though it contains "n". An empty list is refused before the node is looked up.
test.each<[string, JsonRecord, string, Partial<CanvasMediaPlacement>]>([
  ['another job', { taskRequestId: 'newer' }, 'remote-imageGenerationNode', {}],
  ['another kind of node', {}, 'remote-videoGenerationNode', {}],
  ['another folder', {}, 'remote-imageGenerationNode', { directory: 'assets/m' }],
  ['a folder that is none', {}, 'remote-imageGenerationNode', { directory: 'assets/n/x' }],
  ['broken outputs', { outputs: [] }, 'remote-imageGenerationNode', {}],
  ['no results', {}, 'remote-imageGenerationNode', { items: [] }],
])('a node of %s takes nothing', (_case, data, type, other) => {
  const document = canvas(data, type)
  const before = structuredClone(document)
  expect(applyCanvasMedia(document, { ...placement, ...other })).toBe(false)
  expect(document).toEqual(before)
})

describe('a part of a remade video', () => {
  // The folder names the node, the run and the part: "n", "run" and "p1".
  const directory = 'assets/n/segment-remake/run/p1'
  const video = { path: `${directory}/v.mp4`, mime: 'video/mp4', downloadSource: 'platform-player' }
  const job = { ...placement, kind: 'video', directory, items: [video] } as const
  const remake = (...parts: object[]) =>
    canvas({ segmentRemakeRun: { id: 'run', parts } }, 'remote-videoNode')
  const partOf = (document: ReturnType<typeof canvas>) =>
    (document.nodes[1]!.data!.segmentRemakeRun as { parts: unknown[] }).parts[0]

  // The first delivery matches by `taskRequestId` and drops the old error. The second finds that
  // request gone and matches by `completedRequestId` with the same file and type.
  test('takes its video once', () => {
    const document = remake({ id: 'p1', taskRequestId: 'job', error: 'x', state: 'running' }, { id: 'p2' })
    for (let time = 0; time < 2; time++) {
      expect(applyCanvasMedia(document, job)).toBe(true)
      expect(partOf(document)).toEqual({
        id: 'p1',
        state: 'complete',
        completedRequestId: 'job',
        output: { url: video.path, mimeType: video.mime, downloadSource: 'platform-player' },
      })
    }
  })

  // Two parts with one id are ambiguous, so neither is taken. `p1x/v.mp4` begins with the folder's
  // text but not with the folder and a slash, so it lies outside.
  test.each<[string, object[], Partial<CanvasMediaPlacement>]>([
    ['another job', [{ id: 'p1', taskRequestId: 'newer' }], {}],
    ['two parts', [{ id: 'p1', taskRequestId: 'job' }, { id: 'p1' }], {}],
    [
      'a file elsewhere',
      [{ id: 'p1', taskRequestId: 'job' }],
      { items: [{ ...video, path: `${directory}x/v.mp4` }] },
    ],
    ['two videos', [{ id: 'p1', taskRequestId: 'job' }], { items: [video, video] }],
  ])('is left alone for %s', (_case, parts, other) => {
    expect(applyCanvasMedia(remake(...parts), { ...job, ...other })).toBe(false)
  })
})

// "gone.json" is listed but can't be read, and "broken.json" doesn't parse; neither keeps the
// other files from being patched.
test('writes only the canvases that changed, also in folders that sound like the app’s own', async () => {
  const taken = canvas({})
  const files: Record<string, string> = {
    'a.json': JSON.stringify(taken),
    'b.json': JSON.stringify(canvas({ taskRequestId: 'x' })),
    'broken.json': '{',
    'providers/board.json': JSON.stringify(taken),
    'Agent/a.json': JSON.stringify(taken),
    'a.txt': JSON.stringify(taken),
  }
  const written: string[] = []
  const access = {
    list: async () => [...Object.keys(files), 'gone.json'],
    read: async (path: string) => files[path] ?? Promise.reject(new Error('gone')),
    write: async (path: string, text: string) => {
      written.push(path)
      files[path] = text
    },
  }
  expect(await patchCanvasMediaFiles(access, placement)).toBe(true)
  expect(await patchCanvasMediaFiles(access, placement)).toBe(true)
  expect(written).toEqual(['a.json', 'providers/board.json'])
  // There is no node "q", but "1.png" is on a canvas already, and that is enough for true.
  expect(
    await patchCanvasMediaFiles(access, {
      ...placement,
      requestId: 'none',
      items: items.slice(0, 1),
      nodeId: 'q',
      directory: undefined,
    }),
  ).toBe(true)
  // The only canvas listed waits for another request and shows none of the files.
  expect(await patchCanvasMediaFiles({ ...access, list: async () => ['b.json'] }, placement)).toBe(false)
})

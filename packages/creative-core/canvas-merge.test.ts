/*
 * Checks the three-way merge of canvases: what the saving page started from, what it wants to
 * store and what another writer stored meanwhile. Written-out cases cover clean joins, the paths
 * that conflicts are reported under, results that arrive while the page edits, and unusual keys.
 * Some stored versions are made with the real delivery code, so merge and delivery are tested
 * together. At the end, random edits go through the merge and through a simpler one on flat
 * fields, and both must agree.
 */
import { describe, expect, test } from 'vitest'
import { seededRandom, type Random } from '#tests/support/seeded-random'
import { validCanvas, type CanvasDocument, type CanvasEdge, type CanvasNode } from './canvas-document.ts'
import { applyCanvasMedia } from './canvas-media-delivery.ts'
import { canvasMediaPath } from './canvas-media.ts'
import { mergeCanvasState } from './canvas-merge.ts'
import { formerNodes } from './former-nodes.ts'

const node = (id: string, data = {}, x = 0): CanvasNode => ({ id, position: { x, y: 0 }, data })
const canvas = (nodes: CanvasNode[], edges: CanvasEdge[] = [], more = {}): CanvasDocument => ({
  quorvexCanvas: true,
  nodes,
  edges,
  viewport: { x: 0, y: 0, zoom: 1 },
  ...more,
})

test('joins changes to different things, and keeps the saving page’s view', () => {
  // The page has dropped the title and the other writer left it alone, so the result has none. The
  // swapped order of `a` and `b` is no edit, so the other writer's `b: 3` comes through.
  const base = canvas([node('n', { a: 1, b: 2 })], [], { title: 'x' })
  const incoming = canvas([node('n', { b: 2, a: 1 }, 10), node('new')], [], {
    viewport: { x: 3, y: 3, zoom: 2 },
  })
  const current = canvas([node('other'), node('n', { a: 1, b: 3 })], [], { title: 'x', theme: 'dark' })
  expect(mergeCanvasState(base, incoming, current)).toEqual({
    canvas: {
      ...canvas([node('other'), node('n', { a: 1, b: 3 }, 10), node('new')]),
      schemaVersion: 1,
      theme: 'dark',
      viewport: { x: 3, y: 3, zoom: 2 },
    },
    conflicts: [],
  })
})

// A path shows the level of the clash: a position counts as a whole, and so does a node once one
// side has deleted it. The edge and the two groups merge cleanly by themselves; their conflicts
// come from the checks on the joined nodes afterwards.
test.each<[string, CanvasDocument, CanvasDocument, CanvasDocument, string[]]>([
  [
    'a node moved twice',
    canvas([node('n')]),
    canvas([node('n', {}, 1)]),
    canvas([node('n', {}, 2)]),
    ['nodes.n.position'],
  ],
  [
    'a node deleted here and edited there',
    canvas([node('n')]),
    canvas([]),
    canvas([node('n', { a: 1 })]),
    ['nodes.n'],
  ],
  [
    'an edge to a deleted node',
    canvas([node('n'), node('m')]),
    canvas([node('n'), node('m')], [{ id: 'e', source: 'n', target: 'm' }]),
    canvas([node('n')]),
    ['edges.e.connection'],
  ],
  [
    'groups in each other',
    canvas([node('n'), node('m')]),
    canvas([{ ...node('n'), parentNode: 'm' }, node('m')]),
    canvas([node('n'), { ...node('m'), parentNode: 'n' }]),
    ['nodes.n.parentNode', 'nodes.m.parentNode'],
  ],
  [
    'a key added twice',
    canvas([]),
    canvas([], [], { title: 'a' }),
    canvas([], [], { title: 'b' }),
    ['canvas.title'],
  ],
])('reports %s', (_case, base, incoming, current, conflicts) => {
  expect(mergeCanvasState(base, incoming, current).conflicts.toSorted()).toEqual(conflicts.toSorted())
})

test('a result for a part of a remake arrives, whatever its page has noted of waiting for it', () => {
  const [waiting, ready] = [{ id: 'a', state: 'pending', taskRequestId: 'job' }, { id: 'b' }]
  const delivered = { id: 'a', state: 'complete', completedRequestId: 'job', output: { url: 'a.mp4' } }
  // Gives the conflicts if there are any, otherwise the merged parts. The base stays the same: "a"
  // waits for "job", and "b" is idle.
  const merge = (own: object[], stored: object[]) => {
    const [base, incoming, current] = [[waiting, ready], own, stored].map(parts =>
      canvas([node('n', { segmentRemakeRun: { parts } })]),
    )
    const { canvas: merged, conflicts } = mergeCanvasState(base, incoming, current)
    return conflicts.length ? conflicts : (merged.nodes[0]!.data!.segmentRemakeRun as { parts: object }).parts
  }
  const ordered = { id: 'b', taskRequestId: 'next' }
  // Part "a" still names the request that the stored part completed, so the delivered one wins and
  // the error note goes. Part "b" is unchanged in the stored version, so the page's order stays.
  expect(merge([{ ...waiting, error: 'Stopped' }, ordered], [delivered, ready])).toEqual([delivered, ordered])
  const conflict = ['nodes.n.data.segmentRemakeRun.parts']
  // The page waits for another request by now, so the result of "job" doesn't answer it and the
  // whole list conflicts.
  expect(merge([{ ...waiting, taskRequestId: 'another' }, ready], [delivered, ready])).toEqual(conflict)
  expect(merge([waiting, ordered], [waiting, { id: 'b', taskRequestId: 'theirs' }])).toEqual(conflict)
})

describe('results that come while the page changes their node', () => {
  const picture = (url: string) => ({ image: { dataType: 'IMAGE', value: { url, mimeType: 'image/png' } } })
  // The job may replace "old.png"; "b" and "c" are the ids reserved for its second and third
  // results.
  const waits = { taskRequestId: 'job', taskOutputPath: 'old.png', taskExtraNodeIds: ['b', 'c'] }
  const making = (data: object, x = 0) =>
    canvas([{ ...node('n', data, x), type: 'remote-imageGenerationNode' }])
  const base = making({ ...waits, outputs: picture('old.png') })

  // The stored version holds the results. The page has meanwhile kept its picture, gone back to an
  // older one or emptied the output, and has also moved the node and written a prompt.
  test.each([1, 2, 3])('%d: none is lost, nor what the user did', count => {
    const items = Array.from({ length: count }, (_, at) => ({
      path: `assets/n/job-${at}.png`,
      mime: 'image/png',
    }))
    const results = { nodeId: 'n', requestId: 'job', kind: 'image', items } as const
    const stored = structuredClone(base)
    applyCanvasMedia(stored, results)
    for (const own of ['old.png', 'older.png', '']) {
      const edited = { ...waits, outputs: own ? picture(own) : {}, prompt: 'a fox' }
      const { canvas: merged, conflicts } = mergeCanvasState(base, making(edited, 9), stored)
      applyCanvasMedia(merged, results) // whatever the node still waits for, its page fetches
      expect(conflicts).toEqual([])
      expect(merged.nodes[0]).toMatchObject({ position: { x: 9 }, data: { prompt: 'a fox' } })
      const shown = merged.nodes.map(({ data }) => canvasMediaPath(data!.outputs, 'image'))
      // An untouched "old.png" gives way to the first result. Otherwise the user's choice must
      // remain beside all results; a node without a picture counts as an empty path.
      const expected = [...items.map(({ path }) => path), ...(own === 'old.png' ? [] : [own])]
      expect(shown.sort()).toEqual(expected.sort())
    }
    // Deleting the node is no conflict although the stored one has changed: delivered results
    // alone don't count as another's edit.
    expect(mergeCanvasState(base, canvas([]), stored).conflicts).toEqual([])
  })

  // In the first row the stored picture differs from the page's as well, yet only the prompt is
  // reported, since that picture is a result of the job. In the second, both writers chose a
  // picture, and the clash is named down at its `url`.
  test.each([
    ['nodes.n.data.prompt', { outputs: picture('assets/n/job-0.png'), prompt: 'a cat' }],
    ['nodes.n.data.outputs.image.value.url', { outputs: picture('theirs.png') }],
  ])('another’s edit of %s is a conflict as ever', (conflict, theirs) => {
    const undone = making({ ...waits, outputs: picture('older.png'), prompt: 'a fox' })
    expect(mergeCanvasState(base, undone, making(theirs)).conflicts).toEqual([conflict])
    expect(mergeCanvasState(base, canvas([]), making(theirs)).conflicts).toEqual(['nodes.n'])
  })
})

test('keys that objects inherit are data like any other', () => {
  // `JSON.parse` makes `__proto__` an own key, where an object literal would set the prototype.
  // Plain objects inherit `toString`, so a lookup without an own-key check would find a function
  // in the base.
  const [base, incoming, current] = ['{"b":1}', '{"b":2,"__proto__":{"a":1}}', '{"b":1,"toString":3}'].map(
    data => canvas([node('n', JSON.parse(data))]),
  )
  const { canvas: merged } = mergeCanvasState(base, incoming, current)
  expect(JSON.stringify(merged.nodes[0]!.data)).toBe('{"b":2,"__proto__":{"a":1},"toString":3}')
})

test('knows the nodes that have left, whoever removed them, until they are back', () => {
  const [a, b, c] = ['a', 'b', 'c'].map(id => node(id))
  const base = canvas([a!, b!, c!])
  const without = (...nodes: ReturnType<typeof node>[]) => ({ ...canvas(nodes), ...formerNodes(nodes, base) })
  const { canvas: merged, conflicts } = mergeCanvasState(base, without(b!, c!), without(a!, c!))
  expect(conflicts).toEqual([])
  expect(merged).toMatchObject({ nodes: [{ id: 'c' }], formerNodes: { a: true, b: true } })
  // "a" is back, so its mark goes. "b" is in neither list of nodes; its mark can only come from
  // the record in the merged canvas.
  expect(formerNodes([a!, c!], merged).formerNodes).toEqual({ b: true })
})

test('refuses what is no canvas', () => {
  // One invalid version is enough for the merge to throw; here it is the stored one.
  expect(() => mergeCanvasState(canvas([]), canvas([]), { nodes: [] })).toThrow('画布文件格式无效')
})

describe('random edits of two writers', () => {
  test('merge as each field would by itself', () => {
    // A fixed seed repeats the same rounds on each run, so the round number in a failure can be
    // replayed.
    const random = seededRandom(20_260)
    let clean = 0
    for (let round = 0; round < 4000; round++) {
      const base = edited(canvas([]), 12, random)
      const [incoming, current] = [edited(base, 3, random), edited(base, 3, random)]
      const merged = mergeCanvasState(base, incoming, current)
      const expected = mergeNaively(base, incoming, current)
      expect(new Set(merged.conflicts), `round ${round}`).toEqual(expected.conflicts)
      // A canvas with conflicts isn't normalized or stored, so only its conflicts are compared.
      if (merged.conflicts.length) continue
      clean++
      expect(validCanvas(merged.canvas)).toBe(true)
      expect(fieldsOf(merged.canvas)).toEqual(expected.fields)
    }
    // Guards the test itself: of 4000 rounds, more than 1000 must merge cleanly and more than 100
    // must conflict, or one outcome would hardly be tried.
    expect(clean).toBeGreaterThan(1000)
    expect(clean).toBeLessThan(3900)
  })
})

/** A valid canvas after some random edits: new, moved, changed, grouped and deleted nodes and edges. */
function edited(from: CanvasDocument, edits: number, random: Random): CanvasDocument {
  const result = structuredClone(from)
  for (let edit = 0; edit < edits; edit++) {
    const { nodes, edges } = result
    // Without nodes both are undefined, and the action falls back to adding one.
    const [one, other] = [nodes[random(nodes.length || 1)], nodes[random(nodes.length || 1)]]
    const action = one && other ? random(7) : 0
    const key = 'abc'[random(3)]!
    if (action === 0) {
      // With so few ids, both writers can add the same one independently, which leaves the merge
      // no base to compare with.
      const id = `n${random(30)}`
      if (nodes.every(existing => existing.id !== id)) nodes.push(node(id, { [key]: random(3) }))
    } else if (action === 1) one!.position = { x: random(3), y: random(3) }
    else if (action === 2) one!.data![key] = random(3)
    else if (action === 3) delete one!.data![key]
    else if (action === 4) {
      // The id comes from both ends, so a repeated edge replaces the earlier one, perhaps with
      // another `side`.
      const id = `e-${one!.id}-${other!.id}`
      const edge = { id, source: one!.id, target: other!.id, side: random(2) }
      result.edges = [...edges.filter(existing => existing.id !== id), edge]
    } else if (action === 5 && one!.id < other!.id) one!.parentNode = other!.id
    else if (action === 6) {
      // Children and edges of the deleted node go with their links, so each version stays valid by
      // itself. Dangling links arise only when two versions are joined.
      result.nodes = nodes.filter(existing => existing !== one)
      for (const child of result.nodes) if (child.parentNode === one!.id) delete child.parentNode
      result.edges = edges.filter(edge => edge.source !== one!.id && edge.target !== one!.id)
    }
  }
  return result
}

type Fields = Record<string, string>

/** Each item as a flat list of fields, by its path. */
function fieldsOf({ nodes, edges }: CanvasDocument): Record<string, Fields> {
  // Unfolds `data` by one level and keeps a position whole, as the merge does. A node with `data:
  // { a: 2 }` gets the field `data.a` with the text `2`.
  const flat = ({ data, ...item }: CanvasNode | CanvasEdge): Fields => {
    const inner = Object.entries(data ?? {}).map(([key, value]) => [`data.${key}`, value])
    return Object.fromEntries(
      [...Object.entries(item), ...inner].map(([key, value]) => [key, JSON.stringify(value)]),
    )
  }
  return Object.fromEntries([
    ...nodes.map(item => [`nodes.${item.id}`, flat(item)]),
    ...edges.map(item => [`edges.${item.id}`, flat(item)]),
  ])
}

function mergeNaively(...versions: [CanvasDocument, CanvasDocument, CanvasDocument]) {
  const conflicts = new Set<string>()
  const [base, incoming, current] = versions.map(fieldsOf) as [
    Record<string, Fields>,
    Record<string, Fields>,
    Record<string, Fields>,
  ]
  // A conflict needs three different values: 1, 2 and 2 gives 2 without one, while 1, 2 and 3 is
  // reported. An unchanged value of the page yields to the stored one.
  const choose = <T>(path: string, was: T, mine: T, theirs: T): T => {
    const [a, b, c] = [was, mine, theirs].map(value => JSON.stringify(value))
    if (a !== b && a !== c && b !== c) conflicts.add(path)
    return a === b ? theirs : mine
  }
  const fields: Record<string, Fields> = {}
  for (const path of new Set([base, incoming, current].flatMap(Object.keys))) {
    const [was, mine, theirs] = [base[path], incoming[path], current[path]]
    // An item missing from a version is chosen as a whole: deleted here and untouched there, it
    // stays away; deleted here and edited there, it conflicts under its own path.
    if (!was || !mine || !theirs) {
      const item = choose(path, was, mine, theirs)
      if (item) fields[path] = item
      continue
    }
    fields[path] = {}
    for (const key of new Set([was, mine, theirs].flatMap(Object.keys))) {
      const value = choose(`${path}.${key}`, was[key], mine[key], theirs[key])
      if (value !== undefined) fields[path][key] = value
    }
  }
  // Ids are kept as JSON text, such as `"n3"` with its quotes, and must be parsed before the
  // lookup.
  const at = (id: string | undefined) => (id === undefined ? undefined : fields[`nodes.${JSON.parse(id)}`])
  // Needs all items settled first, since one writer may have linked to a node that the other
  // deleted.
  for (const [path, item] of Object.entries(fields)) {
    if (path.startsWith('edges.') && !(at(item.source) && at(item.target)))
      conflicts.add(`${path}.connection`)
    // Rings of groups need no check here: the random edits give a node only parents with a greater
    // id, such as "n1" in "n2", so two writers can't close one.
    if (item.parentNode && !at(item.parentNode)) conflicts.add(`${path}.parentNode`)
  }
  return { fields, conflicts }
}

/*
 * Checks grouping, merging, regrouping and dropping against a real graph built from one nested
 * fixture. A test opens a fresh graph, picks nodes by id, runs an operation and compares parents
 * and absolute places, since a regrouped node changes its relative position but must not move on
 * the canvas. What an operation should leave alone comes from a shared table of the starting
 * layout.
 */
import { afterEach, expect, test } from 'vitest'
import { openTestGraph } from '#renderer/canvas/core/testing/test-graph'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { dropIntoGroups } from './drop-into-groups.ts'
import { groupNodes, mergeGroups, regroupNodes, ungroupNodes } from './group-nodes.ts'

const size = { width: 100, height: 100 }
const node = (id: string, x: number, y: number, parentNode?: string) => ({
  id,
  type: 'remote-textNode',
  position: { x, y },
  parentNode,
})
const group = (id: string, x: number, y: number, side: number, parentNode?: string) => ({
  ...node(id, x, y, parentNode),
  type: 'canvasGroup',
  side,
})

/** A group "in" within a group "out", each with a node, and more beside them. */
const nested = [
  group('out', 0, 0, 600),
  node('a', 24, 40, 'out'),
  group('in', 200, 200, 300, 'out'),
  node('b', 50, 50, 'in'),
  group('far', 1000, 0, 200),
  node('c', 10, 10, 'far'),
  node('free', 2000, 0),
]

let opened: Disposable | undefined
afterEach(() => opened?.[Symbol.dispose]())

function open() {
  const { graph, ...rest } = openTestGraph(nested, () => ({}))
  opened = rest as Disposable
  // Sizes are set by hand, matched by index to the fixture: grouping refuses unmeasured nodes, and
  // dropping skips them.
  for (const [index, { side }] of (nested as { side?: number }[]).entries())
    graph.nodes.value[index]!.dimensions = side ? { width: side, height: side } : size
  return { graph, pick: (...ids: string[]) => ids.map(id => graph.findNode(id)!) }
}

/** For each node its group and its place on the canvas itself. */
function layout({ nodes, findNode }: CanvasGraph) {
  // Positions are relative to the parent, so this adds them up to the top: "b" is 50 + 200 + 0 =
  // 250. A missing parent ends the recursion at 0, 0.
  const place = (id?: string): [number, number] => {
    const { position, parentNode } = findNode(id) ?? {}
    if (!position) return [0, 0]
    const [x, y] = place(parentNode)
    return [x + position.x, y + position.y]
  }
  return Object.fromEntries(
    nodes.value.map(({ id, parentNode = '' }) => [id, [parentNode, ...place(id)].join(' ')]),
  )
}

const before = {
  out: ' 0 0',
  a: 'out 24 40',
  in: 'out 200 200',
  b: 'in 250 250',
  far: ' 1000 0',
  c: 'far 1010 10',
  free: ' 2000 0',
}

test('a group appears where its nodes are: in their common group, or on the canvas itself', () => {
  const { graph, pick } = open()
  // "b" goes along inside "in" and keeps its parent, as only the topmost picked nodes are moved.
  const [inner] = groupNodes(graph, pick('a', 'in', 'b'), 'new')
  expect(layout(graph)).toEqual({
    ...before,
    a: `${inner} 24 40`,
    in: `${inner} 200 200`,
    [inner!]: 'out 0 0',
  })
  // These two share no group, so the frame lands on the canvas. Its corner lies 24 left of and 40
  // above their bounding box, which starts at 250, 10.
  const [outer] = groupNodes(graph, pick('b', 'c'), 'new')
  expect(layout(graph)[outer!]).toBe(' 226 -30')
  // A parent must come before its members in the list.
  const ids = graph.nodes.value.map(({ id }) => id)
  for (const { id, parentNode } of graph.nodes.value)
    if (parentNode) expect(ids.indexOf(parentNode)).toBeLessThan(ids.indexOf(id))
})

test('members of dissolved and merged groups stay where they are', () => {
  const { graph, pick } = open()
  expect(ungroupNodes(graph, pick('in', 'free'))).toEqual(['free', 'b'])
  const { in: _gone, ...rest } = before
  expect(layout(graph)).toEqual({ ...rest, b: 'out 250 250' })
  expect(() => mergeGroups(graph, pick('out', 'a'))).toThrow('请至少选择两个分组')
  // The first one picked survives. Its frame grows to span both, 0 to 1200 across, so its own
  // corner moves from 1000 to 0 while "c" stays at 1010.
  expect(mergeGroups(graph, pick('far', 'out'))).toEqual(['far'])
  const { out: _merged, ...left } = rest
  expect(layout(graph)).toEqual({ ...left, a: 'far 24 40', b: 'far 250 250', far: ' 0 0' })
  expect(graph.findNode('far')!.style).toEqual({ width: '1200px', height: '600px' })
})

test('nodes are moved into any group but their own', () => {
  const { graph, pick } = open()
  regroupNodes(graph, pick('free', 'a'), 'in')
  expect(layout(graph)).toEqual({ ...before, free: 'in 2000 0', a: 'in 24 40' })
  regroupNodes(graph, pick('in'))
  expect(layout(graph)).toMatchObject({ in: ' 200 200', b: 'in 250 250' })
  expect(() => regroupNodes(graph, pick('in'), 'in')).toThrow('不能将分组移入自身或其子组')
  expect(() => regroupNodes(graph, pick('a'), 'b')).toThrow('目标必须是现有分组')
})

// Positions are relative to the current parent: "b" at -50 lies at 150 on the canvas and still
// overlaps "in", which starts at 200.
test.each([
  ['onto a group', 'free', [1050, 50], 'far'],
  ['onto the inner one of two', 'free', [300, 300], 'in'],
  ['off its group', 'c', [3000, 0], undefined],
  ['partly out of its group', 'b', [-50, 0], 'in'],
  ['within its group, onto one in it', 'a', [250, 250], 'in'],
])('a node dropped %s', (_case, id, [x, y], into) => {
  const { graph, pick } = open()
  const [dropped] = pick(id)
  dropped!.position = { x: x!, y: y! }
  dropIntoGroups(graph, [dropped!])
  expect(dropped!.parentNode).toBe(into)
})

test('a collapsed group takes only what lies on it with its middle', () => {
  const { graph, pick } = open()
  const [free, far] = pick('free', 'far')
  far!.data.collapsed = true
  // The node is 100 wide and the group starts at 1000: from 920 its middle is at 970, outside, and
  // from 980 at 1030, inside. The miss comes first because, once taken, the node's position would
  // count from the group.
  for (const [x, into] of [
    [920, undefined],
    [980, 'far'],
  ] as const) {
    free!.position = { x, y: 50 }
    dropIntoGroups(graph, [free!])
    expect(free!.parentNode).toBe(into)
  }
})

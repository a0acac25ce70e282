/*
 * Pins down which canvases are accepted, what normalising and storing change in them, and how
 * nodes nest in groups. The cases start from one small valid canvas or from bare nodes and change
 * what they test. Nesting is tested twice: through `validCanvas`, which rejects broken parents,
 * and through `canvasTree`, which has to cope with circles.
 */
import { describe, expect, test } from 'vitest'
import {
  hasCanvasHeader,
  normalizeCanvasDocument,
  persistentCanvas,
  sanitizeCanvasText,
  validCanvas,
} from './canvas-document.ts'
import { canvasTree } from './canvas-groups.ts'

const node = (id: string, more = {}) => ({ id, position: { x: 1, y: 2 }, ...more })
/**
 * Valid as it stands. `more` is spread last, so a case can replace any field, even the marker.
 */
const canvas = (more = {}) => ({
  viewport: { x: 0, y: 0, zoom: 1 },
  nodes: [node('a'), node('b')],
  edges: [{ id: 'e', source: 'a', target: 'b' }],
  quorvexCanvas: true,
  ...more,
})

// A key that ends in "canvas" is dropped only when its value is `true`: `oldCanvas` goes,
// `myCanvas: false` stays. The marker must come first because the header is looked for in the
// first 60 characters here.
test('a normalised canvas begins with its marker and version, and other markers are gone', () => {
  const result = normalizeCanvasDocument(canvas({ oldCanvas: true, myCanvas: false, title: 'x' }))
  expect(Object.keys(result)).toEqual(
    'quorvexCanvas schemaVersion viewport nodes edges myCanvas title'.split(' '),
  )
  expect(hasCanvasHeader(JSON.stringify(result, null, 2).slice(0, 60))).toBe(true)
})

// The checks run in order: format, ids, edges, positions. A node called `e` has an id unique among
// nodes, but it is also the edge's id, so the edge check refuses it.
test.each([
  [{ quorvexCanvas: 'true' }, '画布文件格式无效或版本不受支持'],
  [{ schemaVersion: 2 }, '画布文件格式无效或版本不受支持'],
  [{ viewport: { x: 0, y: 0, zoom: 0 } }, '画布文件格式无效或版本不受支持'],
  [{ nodes: [node('a'), node('b'), node('a')] }, '画布元素编号无效或重复'],
  [{ nodes: [node('a'), node('b'), node('')] }, '画布元素编号无效或重复'],
  [{ nodes: [node('a'), node('b'), node('e')] }, '画布连线引用无效或重复'],
  [{ nodes: [node('a')] }, '画布连线引用无效或重复'],
  [{ nodes: [node('a'), node('b', { position: { x: '1', y: 2 } })] }, '画布位置或连线格式无效'],
])('normalising %j fails: %s', (more, message) => {
  expect(() => normalizeCanvasDocument(canvas(more))).toThrow(message)
})

test('only marked JSON is a canvas text', () => {
  expect(sanitizeCanvasText('{"quorvexCanvas": true')).toBeUndefined()
  expect(sanitizeCanvasText('{"nodes":[]}')).toBeUndefined()
  expect(sanitizeCanvasText(JSON.stringify(canvas()))).toMatch(/^{"quorvexCanvas":true,"schemaVersion":1,/)
})

describe('the stored form', () => {
  test('leaves out what belongs to one open page', () => {
    const edge = { id: 'e', source: 'a', target: 'b', targetHandle: 'in' }
    const stored = persistentCanvas(
      canvas({ zoom: 3, position: [1, 2], edges: [{ ...edge, selected: true, sourceX: 4, events: {} }] }),
    )
    expect(stored).not.toHaveProperty('zoom')
    expect(stored).not.toHaveProperty('position')
    expect(stored.edges).toEqual([edge])
  })

  // A zoom of 0 spoils the whole view, so x and y of 9 are not kept either. Of the fallback only
  // x, y and zoom are taken, never `width`.
  test('mends a broken view', () => {
    const broken = canvas({ viewport: { x: 9, y: 9, zoom: 0 } })
    const fallback = { x: 5, y: 6, zoom: 2 }
    expect(persistentCanvas(broken, { ...fallback, width: 7 }).viewport).toEqual(fallback)
    expect(persistentCanvas(broken).viewport).toEqual({ x: 0, y: 0, zoom: 1 })
  })
})

// `0` is not an empty parent: only null, undefined and the empty string mean no group.
test.each([
  ['groups in groups', { a: 'b', b: 'c' }, true],
  ['null and empty parents', { a: null, b: '' }, true],
  ['a circle', { a: 'b', b: 'a' }, false],
  ['a circle behind a node', { c: 'a', a: 'b', b: 'a' }, false],
  ['a node in itself', { a: 'a' }, false],
  ['a missing group', { a: 'gone' }, false],
  ['a parent that is no text', { a: 0 }, false],
])('a canvas with %s is valid: %s', (_case, parents: Record<string, unknown>, valid) => {
  const nodes = ['a', 'b', 'c'].map(id => node(id, { parentNode: parents[id] }))
  expect(validCanvas(canvas({ nodes }))).toBe(valid)
})

test('a position counts all groups around a node, and ends in a circle', () => {
  const nodes = [node('a', { parentNode: 'b' }), node('b', { parentNode: 'c' }), node('c')]
  expect(canvasTree(nodes).positionOf(nodes[0]!)).toEqual({ x: 3, y: 6 })
  // From `a` the walk meets `b` and stops on coming back to `a`. NaN counts as 0, which gives x =
  // 1 + 0 and y = 2 + 1.
  const circle = [node('a', { parentNode: 'b' }), node('b', { parentNode: 'a', position: { x: NaN, y: 1 } })]
  expect(canvasTree(circle).positionOf(circle[0]!)).toEqual({ x: 1, y: 3 })
})

test('groups bring their members, and nodes in a chosen group are not chosen again', () => {
  const parents = { a: 'g', g: 'o', b: 'o', o: undefined, f: undefined }
  const nodes = Object.entries(parents).map(([id, parentNode]) => ({ ...node(id), parentNode }))
  const tree = canvasTree(nodes)
  // Picks the very objects in `nodes`, since the tree compares chosen nodes with groups by
  // identity, not by id.
  const some = (ids: string) => [...ids].map(id => nodes.find(candidate => candidate.id === id)!)
  // `a` is dropped at first because its outer group `o` is chosen too. It returns as a member:
  // `f`, then `o`, then `g` with its `a`, then `b`.
  expect(tree.withMembers(some('afo'))).toEqual(some('fogab'))
  // `b` stays although it lies in `o`, as `o` is not among the chosen. The repeated `a` goes
  // because `g` is.
  expect(tree.topLevel(some('agbfa'))).toEqual(some('gbf'))
})

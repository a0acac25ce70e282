/*
 * Covers the ports from the type rules up to live data. The first two tables settle which types
 * fit and which values a type may hold. The graph tests then join nodes through their listeners
 * and follow a value from a source's outputs to the input it feeds. The last test deals with the
 * keys that keep references in order.
 */
import { expect, test, vi } from 'vitest'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { openTestGraph, textNode, wire } from '#renderer/canvas/core/testing/test-graph'
import { connectPorts, isValidCanvasConnection } from './connection-rules.ts'
import { nodeDataFlow } from './data-flow.ts'
import { encodeReferenceKey, remapReferenceKey, sortByReferenceOrder } from './reference-keys.ts'
import { isDataTypeCompatible, isTypedValue } from './typed-values.ts'

// Lists, as arrays or with commas, fit when they share one type: here MASK joins the second pair.
// The wildcard doesn't make up for an empty type or a list with a number in it, and case counts.
test.each<[unknown, unknown, boolean]>([
  ['IMAGE,VIDEO', 'VIDEO', true],
  [['IMAGE', 'MASK'], 'MASK, AUDIO', true],
  ['*', 'AUDIO', true],
  ['*', '', false],
  ['*', ['IMAGE', 7], false],
  ['image', 'IMAGE', false],
])('%j and %j fit: %s', (one, other, fit) => expect(isDataTypeCompatible(one, other)).toBe(fit))

// 2 ** 53 is one more than the largest safe integer. Every plain object inherits toString, so a
// type of that name must not pass as a known one.
test.each<[string, unknown, boolean]>([
  ['INT', 2 ** 53, false],
  ['FLOAT', Infinity, false],
  ['FLOAT', 0.5, true],
  ['IMAGE', { url: 'a.png', mimeType: 'image/' }, false],
  ['MASK', { url: 'a.png', mimeType: 'image/png' }, true],
  ['VIDEO', { url: ' ', mimeType: 'video/mp4' }, false],
  ['toString', 'x', false],
])('a %s may be %j: %s', (dataType, value, valid) => expect(isTypedValue({ dataType, value })).toBe(valid))

test('a node is joined with another once, if that one agrees', () => {
  using canvas = openTestGraph([textNode('a'), textNode('b')], () => ({}))
  const { graph } = canvas
  const { on } = nodeEventsOf(graph, 'b')
  // Agreement has to be a real true: with a merely truthy answer the nodes stay apart.
  const off = on('canConnect', () => 'yes' as never)
  expect(connectPorts(graph, wire('a', 'b'))).toBe(false)
  off()
  const told = vi.fn()
  on('connect', told)
  // The second call finds the edge in place and returns true before it adds or announces anything.
  expect([connectPorts(graph, wire('a', 'b')), connectPorts(graph, wire('a', 'b'))]).toEqual([true, true])
  expect(told).toHaveBeenCalledOnce()
  expect(graph.edges.value).toHaveLength(1)
  expect(isValidCanvasConnection(graph, wire('a', 'a'))).toBe(false)
  expect(isValidCanvasConnection(graph, { ...wire('a', 'b'), targetHandle: 'text' })).toBe(false)
})

test('an input gets what its sources hold, and is told of every change', async () => {
  const text = (value: string) => ({ text: { dataType: 'STRING', value } })
  using canvas = openTestGraph(
    [textNode('a', 0, { outputs: {} }), textNode('b', 0, { outputs: text('b') }), textNode('c')],
    () => ({}),
  )
  const { graph } = canvas
  graph.addEdges([wire('a', 'c'), wire('b', 'c')])
  const seen: unknown[] = []
  const stop = nodeEventsOf(graph, 'c').on(
    'input:in',
    values => void seen.push(values.map(({ value }) => value)),
  )
  Object.assign(graph.findNode('a')!.data.outputs!, text('a'))
  await Promise.resolve()
  stop()
  // In the first entry, a is connected but has made nothing, so it counts as undefined instead of
  // being left out.
  expect(seen).toEqual([
    [undefined, 'b'],
    ['a', 'b'],
  ])
  // A value that breaks its declared type raises an error; it isn't taken for a missing one.
  graph.findNode('a')!.data.outputs = { text: { dataType: 'STRING', value: 7 } } as never
  expect(() => nodeDataFlow(graph).getTargetValues('c', 'in')).toThrow('节点 a 的输出端口 text')
})

test('references keep the user’s order, also in copies', () => {
  const [a, b, c] = ['a', 'b', 'c'].map(source => ({ source, sourceHandle: 'text' }))
  // Only c is named in the order, so it leads, and the rest follow as they arrived.
  expect(sortByReferenceOrder([a!, b!, c!], [encodeReferenceKey(c!)])).toEqual([c, a, b])
  expect(remapReferenceKey(encodeReferenceKey(a!), new Map([['a', 'x']]))).toBe(
    encodeReferenceKey({ source: 'x', sourceHandle: 'text' }),
  )
  // A lone percent sign can't be decoded, and such a key comes back unchanged.
  expect(remapReferenceKey('%', new Map())).toBe('%')
})

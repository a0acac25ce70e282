/*
 * Lets a real test graph decide how several sources are spread over the inputs of one node. The
 * listener on that node stands for a rule by which an input takes one wire, and it judges by the
 * edges it is handed, planned ones included.
 */
import { expect, test } from 'vitest'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { openTestGraph, textNode, wire } from '#renderer/canvas/core/testing/test-graph'
import { planConnections } from './connection-rules.ts'

/** A node with a choosy input, which takes one wire, before one that takes any. */
const target = textNode('t', 0, {
  handles: ['one', 'any'].map(id => ({ id, type: 'target', dataType: 'STRING' })),
})

test('several nodes are joined to one, each by an input that still takes it, or none of them', () => {
  using canvas = openTestGraph([textNode('a'), textNode('b'), textNode('c'), target], () => ({}))
  const { graph } = canvas
  graph.addEdges([{ ...wire('c', 't'), targetHandle: 'any' }])
  nodeEventsOf(graph, 't').on(
    'canConnect',
    ({ targetHandle }, { edges }) =>
      targetHandle !== 'one' || !edges.some(edge => edge.targetHandle === 'one'),
  )
  const plan = (ids: string, input?: string) =>
    planConnections(
      graph,
      [...ids].map(id => graph.findNode(id)!),
      graph.findNode('t')!,
      input,
    )?.map(({ source, targetHandle }) => `${source} ${targetHandle}`)

  // c is wired already and adds nothing. a takes the first input, which then refuses b, so b gets
  // the next.
  expect(plan('abc')).toEqual(['a one', 'b any'])
  expect(plan('c')).toEqual([])
  // Each would fit alone, but no plan is given for a part of them.
  expect(plan('ab', 'one')).toBeUndefined()
  expect(plan('at')).toBeUndefined()
})

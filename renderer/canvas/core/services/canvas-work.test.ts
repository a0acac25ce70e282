/*
 * Tests what a step of canvas work gives when something changes between its start and its result.
 * Each case opens a fresh graph with one text node, begins the work, makes its change and matches
 * the value or error that comes out.
 */
import { beforeEach, expect, test } from 'vitest'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { setWorkspaceProject, setWorkspaceSession } from '#renderer/scope'
import { beginCanvasWork, type CanvasWorkOptions } from './canvas-work.ts'

beforeEach(() => setWorkspaceSession('user:1', '', 'one'))

test.each<[string, (canvas: ReturnType<typeof open>) => void, object]>([
  [
    'nothing that matters changed',
    ({ graph }) => (graph.findNode('a')!.data.prompt = 'x'),
    { done: 'image' },
  ],
  ['the project changed', () => setWorkspaceProject('two'), { scopeChanged: true }],
  ['the canvas closed', ({ closing }) => closing.abort(), { name: 'AbortError' }],
  [
    'the node was made anew',
    ({ graph }) => {
      // The new node has the same id but is another object, and the work compares objects, so this
      // counts as a change.
      graph.removeNodes('a')
      graph.addNodes(textNode('a'))
    },
    { message: '节点已变化，请重新操作' },
  ],
  ['the source changed', ({ graph }) => (graph.findNode('a')!.data.rating = 5), { status: 409 }],
])('a result that comes when %s', async (_case, change, outcome) => {
  using canvas = open()
  const { graph, closing } = canvas
  const node = graph.findNode('a')!
  const options: CanvasWorkOptions = { nodes: [node], unchanged: () => node.data.rating }
  const work = beginCanvasWork(graph, [closing.signal], options)
  const result = work.step(Promise.resolve('image'))
  // Although the promise is already resolved, `step` checks only after an await, so this
  // synchronous change comes first.
  change(canvas)
  expect(await result.then(done => ({ done })).catch(error => error)).toMatchObject(outcome)
})

const open = () => openTestGraph([textNode('a')], () => ({ closing: new AbortController() }))

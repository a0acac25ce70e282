import { expect, test, vi } from 'vitest'
import { useNodeBodyState } from '#renderer/canvas/core/node/node-bodies'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import { copyWholeCanvas } from './copy-nodes.ts'

vi.stubGlobal('location', { origin: 'http://127.0.0.1' })

test('the copy of a canvas takes nodes without a body as they are stored, but for their jobs', async () => {
  const job = { taskRequestId: 'paid-once', taskOutputPath: 'a.png', taskExtraNodeIds: ['x'] }
  const nodes = [
    { ...textNode('hidden', 0, { prompt: 'one', ...job }), hidden: true },
    textNode('broken', 1, { prompt: 'two', ...job }),
  ]
  using canvas = openTestGraph(nodes, graph => {
    useNodeBodyState(graph, 'broken', () => 'no plug-in')
    return {}
  })
  const copy = await copyWholeCanvas(canvas.graph, AbortSignal.timeout(2000))
  expect(copy.nodes.map(({ data }) => data!.prompt)).toEqual(['one', 'two'])
  expect(JSON.stringify(copy)).not.toContain('task')
})

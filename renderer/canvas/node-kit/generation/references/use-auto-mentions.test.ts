import { effectScope, nextTick } from 'vue'
import { expect, test } from 'vitest'
import type { PromptModel } from '#creative-core/prompt-model'
import { useCanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { useCanvasHistory } from '#renderer/canvas/core/history/use-canvas-history'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import { openTestGraph, textNode } from '#renderer/canvas/core/testing/test-graph'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { useAutoMentions } from './use-auto-mentions.ts'
import { useNodeReferences } from './use-node-references.ts'

const outputs = { text: { dataType: 'STRING', value: 'a fox' } }

function openPrompt(nodes: object[], edges: object[] = []) {
  return openTestGraph(nodes, graph => {
    graph.setEdges(edges as never)
    const node = graph.findNode('c')!
    const nodeEvent = nodeEventsOf(graph, 'c')
    const context = { node, nodeEvent, nodeTools: { register() {} } } as unknown as NodeContext
    const openBody = (isNew: boolean) => {
      const scope = Object.assign(effectScope(), { vueFlowId: graph.id }) // by which it finds its graph
      scope.run(() => useAutoMentions(context, useNodeReferences(context), isNew))
      return scope
    }
    const body = openBody(!edges.length)
    const next = openBody(false)
    next.pause()
    return {
      data: node.data,
      history: useCanvasHistory(graph, useCanvasRecords(graph), () => 'canvas'),
      /** As when the node itself has gone and come back. */
      renewBody() {
        body.stop()
        next.resume()
      },
    }
  })
}

test('what a prompt says of a new wire goes and comes with it, unless the user has written on', async () => {
  using canvas = openPrompt([textNode('a', 0, { outputs }), textNode('b', 0, { outputs }), textNode('c')])
  const { graph, history, data } = canvas
  for (const source of ['a', 'b']) {
    const ends = { source, sourceHandle: 'text', target: 'c', targetHandle: 'in' }
    await history.batch(() => void connectPorts(graph, ends))
    await nextTick()
  }
  const both = '{{ref 1}} \n{{ref 2}} '
  expect(data.prompt).toBe(both)
  await history.undo()
  expect(data.prompt).toBe('{{ref 1}} ')
  await history.undo()
  expect(data.prompt).toBe('')
  canvas.renewBody()
  await history.redo()
  await history.redo()
  expect(data.prompt).toBe(both)

  const stored = JSON.parse(JSON.stringify([graph.nodes.value, graph.edges.value]))
  using reopened = openPrompt(stored[0], stored[1])
  await nextTick()
  reopened.graph.removeEdges(stored[1][0].id)
  await nextTick()
  expect(reopened.data.prompt).toBe('{{ref 1}} ')

  const [first, second] = data.promptModel as PromptModel
  data.promptModel = [[...first!, { type: 'Write', text: 'in the snow' }], second!]
  await history.undo()
  await history.undo()
  expect(data.prompt).toBe('{{ref 1}} in the snow')
})

import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasCommand } from '#renderer/canvas/commands/canvas-command'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/graph/canvas-graph'
import { beginCanvasWork } from '#renderer/canvas/node-kit/canvas-work'
import { nodeEventsOf } from '#renderer/canvas/node-kit/node-events'
import { runNodeDeletionGuards } from './deletion-guards.ts'

/** Takes nodes off the canvas once all who have a say agree; until then it stays as it is. */
export async function deleteCanvasNodes(
  graph: CanvasGraph,
  nodes: readonly GraphNode[],
  signal?: AbortSignal,
) {
  const fixed = nodes.find(({ deletable }) => deletable === false)
  if (fixed) throw failure(msg`节点不允许删除：${fixed.id}`)
  const ids = nodes.map(({ id }) => id)
  const work = beginCanvasWork(graph, [signal], { nodes })
  await work.step(runNodeDeletionGuards(graph, ids, work.signal))
  for (const id of ids) await work.step(nodeEventsOf(graph, id).emit('delete'))
  await work.step(runNodeDeletionGuards(graph, ids, work.signal))
  graph.removeNodes([...nodes])
}

export const deleteCommand: CanvasCommand = {
  id: 'delete',
  label: '删除',
  applies: ({ graph }) => graph.getSelectedNodes.value.some(({ deletable }) => deletable !== false),
  run: ({ graph, history, signal }) =>
    history.batch(() => {
      const selected = graph.getSelectedNodes.value.filter(({ deletable }) => deletable !== false)
      return deleteCanvasNodes(graph, selected, signal())
    }),
  failed: '节点删除失败',
}

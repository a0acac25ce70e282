import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { storedEdge, storedNode, toRecord } from '#renderer/canvas/core/graph/stored-records'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'

/** Records of nodes to make copies from: as a file would hold them, with what their bodies change for a copy. */
export async function readNodeCopies(
  graph: CanvasGraph,
  nodes: readonly GraphNode[],
  work: CanvasWork,
): Promise<CanvasNode[]> {
  await work.step(Promise.all(nodes.map(({ id }) => waitForNodeBody(graph, id, work.signal))))
  const changes = await work.step(Promise.all(nodes.map(({ id }) => nodeEventsOf(graph, id).emit('copy'))))
  return nodes.map(
    (node, index) => toRecord({ ...storedNode(node), data: { ...node.data, ...changes[index] } }).value,
  )
}

export const readEdgeCopies = (edges: readonly GraphEdge[]): CanvasEdge[] =>
  edges.map(edge => toRecord(storedEdge(edge)).value)

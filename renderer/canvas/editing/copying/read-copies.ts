import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { storedEdge, storedNode, toRecord } from '#renderer/canvas/core/graph/stored-records'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { hasBodyFailed, waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'

/** A plug-in's node may never load. What the user does beside it has to be kept all the same. */
const LONGEST_RESCUE_MS = 3000

/**
 * Records of nodes to make copies from: as a file would hold them, with what their bodies change for a copy. One that
 * can't be drawn is taken as it is stored. With `isRescue`, one that refuses is taken as well, without the text that it
 * can't read.
 */
export async function readNodeCopies(
  graph: CanvasGraph,
  nodes: readonly GraphNode[],
  work: CanvasWork,
  isRescue = false,
): Promise<CanvasNode[]> {
  const body = ({ id }: GraphNode) =>
    waitForNodeBody(graph, id, work.signal, isRescue ? LONGEST_RESCUE_MS : undefined).catch(
      error => hasBodyFailed(graph, id) || isRescue || Promise.reject(error),
    )
  await work.step(Promise.all(nodes.map(body)))
  const change = ({ id }: GraphNode) =>
    nodeEventsOf(graph, id)
      .emit('copy')
      .catch(error => (isRescue ? { textPath: undefined } : Promise.reject(error)))
  const changes = await work.step(Promise.all(nodes.map(change)))
  return nodes.map(
    (node, index) => toRecord({ ...storedNode(node), data: { ...node.data, ...changes[index] } }).value,
  )
}

export const readEdgeCopies = (edges: readonly GraphEdge[]): CanvasEdge[] =>
  edges.map(edge => toRecord(storedEdge(edge)).value)

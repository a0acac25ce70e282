import { nextTick } from 'vue'
import type { CanvasDocument, CanvasNode } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/graph/canvas-graph'
import { copyData, storedEdge, storedNode } from '#renderer/canvas/graph/stored-records'

/** So many nodes are drawn before the page turns to the user again. */
const PORTION = 25

/** Fills an empty graph with a canvas, which may be large, while the page stays usable. */
export async function showInPortions(
  graph: CanvasGraph,
  { nodes, edges }: CanvasDocument,
  signal: AbortSignal,
) {
  const waiting = groupsFirst(nodes)
  while (waiting.length) {
    graph.addNodes(waiting.splice(0, PORTION).map(node => copyData(storedNode(node)) as object as GraphNode))
    await nextTick()
    await nextTurn()
    signal.throwIfAborted()
  }
  const inOrder = nodes.map(({ id }) => graph.findNode(id)!)
  if (inOrder.some((node, index) => node !== graph.nodes.value[index])) graph.nodes.value = inOrder
  graph.setEdges(edges.map(edge => copyData(storedEdge(edge))))
}

/** The graph must know a group before what lies in it. */
function groupsFirst(nodes: readonly CanvasNode[]) {
  const byId = new Map(nodes.map(node => [node.id, node]))
  const depth = ({ parentNode }: CanvasNode): number => (parentNode ? depth(byId.get(parentNode)!) + 1 : 0)
  return nodes.toSorted((one, other) => depth(one) - depth(other))
}

/** Also comes while the window is hidden, unlike a frame. */
const nextTurn = () => new Promise(resolve => setTimeout(resolve))

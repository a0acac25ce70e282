import type { CanvasDocument } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { copyData, storedEdge, storedNode } from '#renderer/canvas/core/graph/stored-records'
import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'
import { nextTurn } from '#renderer/page'
import { postponeBodies } from './use-late-bodies.ts'

/** How many are drawn at least before the page turns to the user again. */
const NODES = 25
const EDGES = 400

/**
 * Fills an empty graph with a canvas, which may be large, while the page stays usable. What is nearest to the middle
 * of the view comes first. Edges follow when all nodes have their size, so that they are drawn once.
 */
export async function showInPortions(
  graph: CanvasGraph,
  { nodes, edges }: CanvasDocument,
  signal: AbortSignal,
) {
  // the graph makes all records at once, which is quick; none is drawn before the lists are cut
  graph.setNodes(nodes.map(node => copyData(storedNode(node)) as object as GraphNode))
  postponeBodies(graph)
  await appear(graph.nodes, NODES, signal, nearestFirst(graph))
  graph.setEdges(edges.map(edge => copyData(storedEdge(edge))))
  await appear(graph.edges, EDGES, signal)
}

/** Shows more and more of a list, in its own order. */
async function appear<T extends object>(
  list: { value: T[] },
  least: number,
  signal: AbortSignal,
  inTurn = (items: readonly T[]) => items,
) {
  const all = list.value
  const coming = inTurn(all)
  const shown = new Set<T>()
  while (shown.size < all.length) {
    // with each portion all that is there is drawn again, so the more there is, the fewer there should be
    const portion = Math.max(least, Math.ceil(shown.size / 16))
    for (const item of coming.slice(shown.size, shown.size + portion)) shown.add(item)
    list.value = all.filter(item => shown.has(item))
    await nextTurn()
    signal.throwIfAborted()
  }
}

/** Groups come before what lies in them. */
function nearestFirst({ viewport, dimensions }: CanvasGraph) {
  const { x, y, zoom } = viewport.value
  const middle = { x: (dimensions.value.width / 2 - x) / zoom, y: (dimensions.value.height / 2 - y) / zoom }
  const distance = ({ type, position }: GraphNode) =>
    type === GROUP_TYPE ? -1 : Math.hypot(position.x - middle.x, position.y - middle.y)
  return (nodes: readonly GraphNode[]) => nodes.toSorted((one, other) => distance(one) - distance(other))
}

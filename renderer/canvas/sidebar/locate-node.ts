import { selectOnly, type CanvasGraph, type GraphNode } from '#renderer/canvas/graph/canvas-graph'

/** Above and below, for what floats there. */
const EDGE = 64
const MARGIN = 0.4

/** Selects a node and brings it into the part of the view that a panel of this width leaves free. */
export async function locateNode(graph: CanvasGraph, node: GraphNode, panel: number) {
  selectOnly(graph, [node])
  graph.nodesSelectionActive.value = false
  const view = graph.dimensions.value
  const room = { width: Math.max(100, view.width - panel), height: Math.max(100, view.height - 2 * EDGE) }
  const { width, height } = node.dimensions
  const fits = Math.min(room.width / width, room.height / height) / (1 + MARGIN)
  const zoom = Math.max(graph.minZoom.value, Math.min(1, fits))
  const left = document.dir === 'rtl' ? 0 : panel
  await graph.setViewport(
    {
      x: left + room.width / 2 - (node.computedPosition.x + width / 2) * zoom,
      y: EDGE + room.height / 2 - (node.computedPosition.y + height / 2) * zoom,
      zoom,
    },
    { duration: 200 },
  )
}

import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

const changed = perCanvas('movedPorts', () => new Set<string>())

/** Wires follow ports that have moved on their node. All nodes of one frame are measured together. */
export function updatePortPlaces(graph: CanvasGraph, nodeId: string) {
  const nodes = changed(graph)
  if (!nodes.size)
    requestAnimationFrame(() => {
      graph.updateNodeInternals([...nodes])
      nodes.clear()
    })
  nodes.add(nodeId)
}

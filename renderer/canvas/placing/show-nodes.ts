import { until } from '@vueuse/core'
import { selectOnly, type CanvasGraph } from '#renderer/canvas/graph/canvas-graph'

/** Selects just these nodes and brings them into view, as soon as they are drawn. */
export async function showNodes(graph: CanvasGraph, nodeIds: readonly string[], { duration = 200 } = {}) {
  const found = () => nodeIds.map(graph.findNode).filter(node => node !== undefined)
  const measured = () => found().every(({ dimensions }) => dimensions.width > 0 && dimensions.height > 0)
  await until(measured).toBe(true, { timeout: 1000, flush: 'post' })
  selectOnly(graph, found())
  await graph.fitView({ nodes: [...nodeIds], padding: 0.4, maxZoom: 1, duration })
}

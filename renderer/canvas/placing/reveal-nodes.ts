import { nextTick } from 'vue'
import type { CanvasViewport } from '#creative-core/canvas-document'
import { boundingBox } from '#renderer/canvas/editing/group-frames'
import type { CanvasGraph } from '#renderer/canvas/graph/canvas-graph'
import { nodeBox, type Box, type Size } from './place-beside.ts'

/** What bars cover of the view, in pixels. */
const BARS = { top: 64, bottom: 96 }

/** Moves the view so that new nodes are seen, and the panel of this size that will open under them. */
export async function revealNodes(graph: CanvasGraph, nodeIds: readonly string[], panel?: Size) {
  await nextTick()
  const nodes = nodeIds.map(id => graph.findNode(id)).filter(node => node !== undefined)
  if (!nodes.length) return
  const boxes = nodes.map(node => withPanel(nodeBox(node, { width: 622, height: 350 }), panel))
  const target = viewOn(boundingBox(boxes), graph.viewport.value, graph.dimensions.value, graph.minZoom.value)
  if (target) await graph.setCenter(target.x, target.y, { zoom: target.zoom, duration: 200 })
}

function withPanel({ x, y, width, height }: Box, panel: Size = { width: 0, height: 0 }): Box {
  const aside = Math.max(0, panel.width - width) / 2
  return { x: x - aside, y, width: width + 2 * aside, height: height + panel.height }
}

/** Where the middle of the view has to go for a box to be seen; nothing when it is. Never zooms in. */
export function viewOn(box: Box, viewport: CanvasViewport, view: Size, minZoom: number) {
  const { x, y, zoom } = viewport
  const left = box.x * zoom + x
  const top = box.y * zoom + y
  const across = left >= 0 && left + box.width * zoom <= view.width
  const down = top >= BARS.top && top + box.height * zoom <= view.height - BARS.bottom
  if (!view.width || !view.height || (across && down)) return
  const fitting = Math.min(zoom, 1, (0.8 * view.width) / box.width, (view.height - 200) / box.height)
  return { x: box.x + box.width / 2, y: box.y + box.height / 2, zoom: Math.max(minZoom, fitting) }
}

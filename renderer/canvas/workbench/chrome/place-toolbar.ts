import type { CanvasViewport } from '#creative-core/canvas-document'
import type { Box, Size } from '#renderer/canvas/core/graph/box'

export type ToolbarPlace = {
  viewport: CanvasViewport
  /** The part of the window that shows the canvas. */
  view: Size
  /** The toolbar's own. */
  size: Size
  /** What the canvas list takes at the top, and the controls at the bottom. */
  edges: { top: number; bottom: number }
  /** Groups have their names above them. */
  labelled: boolean
}

const GAP = 12

/** The middle of its top edge: over the middle of the boxes, and where it can be seen. */
export function placeToolbar(boxes: readonly Box[], { viewport, view, size, edges, labelled }: ToolbarPlace) {
  const left = Math.min(...boxes.map(box => box.x))
  const right = Math.max(...boxes.map(box => box.x + box.width))
  const top = Math.min(...boxes.map(box => box.y))
  const { x, y, zoom } = viewport
  const middle = x + ((left + right) / 2) * zoom
  const above = y + top * zoom - GAP - size.height - (labelled ? 28 : 20) * Math.max(1, zoom)
  const least = GAP + size.width / 2
  return {
    left: Math.round(Math.max(least, Math.min(middle, view.width - least))),
    top: Math.round(Math.max(edges.top, Math.min(above, view.height - edges.bottom - size.height))),
  }
}

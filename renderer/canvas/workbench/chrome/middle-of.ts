import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'

/** Of most new nodes. */
const SIZE = { width: 350, height: 160 }

/** Where a new node goes to stand in the middle of the view. */
export function middleOf({ viewport, dimensions }: CanvasGraph): CanvasPoint {
  const { x, y, zoom } = viewport.value
  const { width, height } = dimensions.value
  return { x: (width / 2 - x) / zoom - SIZE.width / 2, y: (height / 2 - y) / zoom - SIZE.height / 2 }
}

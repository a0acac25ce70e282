import type { CanvasPoint } from '#creative-core/canvas-document'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { freeHorizontalLanes } from '#renderer/canvas/core/graph/free-lanes'
import { freePlace } from './free-place.ts'
import { occupiedBoxes } from './place-beside.ts'

/** Of most new nodes. */
const USUAL: Size = { width: 350, height: 160 }

/** Where something new goes that nobody has pointed a place out for: into the middle of the view, or as near as it is free. */
export const placeInView = (graph: CanvasGraph, size: Size) =>
  freePlace(middleOfView(graph, size), size, occupiedBoxes(graph))

/** Where something that large stands in the middle of what is seen of the canvas. */
export function middleOfView(
  { viewport, dimensions, vueFlowRef }: CanvasGraph,
  { width, height }: Size = USUAL,
): CanvasPoint {
  const { x, y, zoom } = viewport.value
  const lane = freeHorizontalLanes(vueFlowRef.value!)
  return {
    x: (lane.left + lane.width / 2 - x) / zoom - width / 2,
    y: (dimensions.value.height / 2 - y) / zoom - height / 2,
  }
}

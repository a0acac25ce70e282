import type { CanvasPoint } from '#creative-core/canvas-document'
import type { Box, Size } from '#renderer/canvas/core/graph/box'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

export type PlaceOptions = {
  side?: 'right' | 'left' | 'below'
  /** Between the source and the new node. */
  gap?: number
  /** The new node comes no nearer than this to any other. */
  clearance?: number | CanvasPoint
  /** Below a node that is in the way. */
  step?: number
}

/** Where a new node goes beside a source: at its height, and below whatever is in the way. */
export function placeBeside(
  source: Box,
  { width, height }: Size,
  obstacles: readonly Box[],
  { side = 'right', gap = 80, clearance = 0, step = 40 }: PlaceOptions = {},
): CanvasPoint {
  const far = typeof clearance === 'number' ? { x: clearance, y: clearance } : clearance
  const x = { right: source.x + source.width + gap, left: source.x - gap - width, below: source.x }[side]
  let y = side === 'below' ? source.y + source.height + gap : source.y
  // from top to bottom, one look at each is enough
  for (const box of obstacles.toSorted((one, other) => one.y - other.y)) {
    const besides = x >= box.x + box.width + far.x || x + width + far.x <= box.x
    if (besides || y >= box.y + box.height + far.y || y + height + far.y <= box.y) continue
    y = box.y + box.height + step
  }
  return { x, y }
}

/** Where a node lies on the canvas itself, at the size that it has or will have; `unknown` while nobody knows. */
export function nodeBox(
  { computedPosition: { x, y }, dimensions, data }: GraphNode,
  unknown: Size = { width: 320, height: 410 },
): Box {
  const planned = (data.mediaExportSize ?? data.directorExportSize) as Partial<Size> | undefined
  const side = (name: keyof Size) => Math.max(dimensions[name], planned?.[name] ?? 0) || unknown[name]
  return { x, y, width: side('width'), height: side('height') }
}

/** What stands in the way of new nodes. */
export const occupiedBoxes = ({ nodes }: CanvasGraph, unknown?: Size) =>
  nodes.value.filter(node => !node.hidden).map(node => nodeBox(node, unknown))

import type { CanvasPoint } from '#creative-core/canvas-document'

export type Size = { width: number; height: number }
export type Box = CanvasPoint & Size

/** For sorting: from top to bottom, then from left to right. */
export const inReadingOrder = (one: CanvasPoint, other: CanvasPoint) => one.y - other.y || one.x - other.x

/** Boxes without a size overlap nothing. */
export const boxesOverlap = (one: Box, other: Box) =>
  Math.min(one.x + one.width, other.x + other.width) > Math.max(one.x, other.x) &&
  Math.min(one.y + one.height, other.y + other.height) > Math.max(one.y, other.y)

/** The corners and sides of a box, by their points of the compass. */
export const boxHandles = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'] as const
export type BoxHandle = (typeof boxHandles)[number]

/** Places an element at a box of the picture or frame that it lies in. */
export const boxStyle = ({ x, y, width, height }: Box, whole: Size) => ({
  left: `${(x / whole.width) * 100}%`,
  top: `${(y / whole.height) * 100}%`,
  width: `${(width / whole.width) * 100}%`,
  height: `${(height / whole.height) * 100}%`,
})

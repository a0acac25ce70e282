import type { CanvasPoint } from '#creative-core/canvas-document'
import type { Box, Size } from '#renderer/canvas/core/graph/box'

/** Between new nodes and others: room for a title. */
const GAP = 60

/**
 * Where a new node goes that nobody has pointed a place out for: there, or straight to the nearest side that is free.
 * One that leads into another, or follows from it, only goes up or down: wires run from left to right.
 */
export function freePlace(
  wanted: CanvasPoint,
  size: Size,
  obstacles: readonly Box[],
  axes: readonly ('x' | 'y')[] = ['x', 'y'],
): CanvasPoint {
  const box = { ...wanted, ...size }
  const ways = axes.flatMap(axis => [true, false].map(forwards => slide(box, obstacles, axis, forwards)))
  // rather beside than below, where a selected node's panel opens
  const distance = ({ x, y }: CanvasPoint) => Math.abs(x - wanted.x) + 2 * Math.abs(y - wanted.y)
  const { x, y } = ways.reduce((best, way) => (distance(way) < distance(best) ? way : best))
  return { x, y }
}

/**
 * Gives each new node the next place in a block that begins where the user has pointed, or where there is room for the
 * first, and grows to the right, then down.
 */
export function placeInRows(
  start: CanvasPoint | ((first: Size) => CanvasPoint),
  count: number,
  obstacles: readonly Box[],
) {
  const taken = [...obstacles]
  const columns = Math.ceil(Math.sqrt(count))
  let placed = 0
  let first: CanvasPoint
  let next: CanvasPoint
  let bottom = -Infinity
  return (size: Size): CanvasPoint => {
    first ??= typeof start === 'function' ? start(size) : start
    const at = placed ? slide({ ...next, ...size }, taken, 'x', true) : first
    taken.push({ x: at.x, y: at.y, ...size })
    bottom = Math.max(bottom, at.y + size.height)
    next = ++placed % columns ? { x: at.x + size.width + GAP, y: at.y } : { x: first.x, y: bottom + GAP }
    return { x: at.x, y: at.y }
  }
}

/** Moves a box along one axis past all that is in its way. */
function slide(box: Box, obstacles: readonly Box[], axis: 'x' | 'y', forwards: boolean): Box {
  const side = axis === 'x' ? 'width' : 'height'
  const start = (other: Box) => (forwards ? other[axis] : -other[axis] - other[side])
  const moved = { ...box }
  // in this order, one look at each is enough
  for (const other of obstacles.toSorted((a, b) => start(a) - start(b)))
    if (touch(moved, other))
      moved[axis] = forwards ? other[axis] + other[side] + GAP : other[axis] - box[side] - GAP
  return moved
}

const touch = (a: Box, b: Box) =>
  a.x < b.x + b.width + GAP &&
  b.x < a.x + a.width + GAP &&
  a.y < b.y + b.height + GAP &&
  b.y < a.y + a.height + GAP

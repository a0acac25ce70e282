import type { CanvasViewport } from '#creative-core/canvas-document'
import type { Box, Size } from '#renderer/canvas/placing/place-beside'

/** How far a node or an edge is from being seen: in the view or just beside it, a swipe away, or farther. */
export type Nearness = 'near' | 'around' | 'far'
export type Sighted = { box: Box; nearness: Nearness }
export type View = CanvasViewport & Size & { moves: boolean }

/** In pixels of the screen beyond the view. */
const NEAR = 240
const AROUND = 1200

/** While the view moves, only what it comes near to changes: all else can wait until it rests. */
export function nearnessOf({ box, nearness }: Sighted, view: View): Nearness {
  const away = distance(box, view)
  if (away <= NEAR) return 'near'
  if (view.moves) return nearness
  return away <= AROUND ? 'around' : 'far'
}

/**
 * Those whose nearness changes now. All that reach the view are among them; of the others only so many, the nearest
 * first, and more may be `pending`.
 */
export function sightChanges<T extends Sighted>(things: Iterable<T>, view: View, most: number) {
  const due = [...things].filter(thing => nearnessOf(thing, view) !== thing.nearness)
  due.sort((one, other) => distance(one.box, view) - distance(other.box, view))
  const count = Math.max(most, due.findLastIndex(({ box }) => distance(box, view) <= 0) + 1)
  return { now: due.slice(0, count), pending: due.length > count }
}

/** How far outside of the view a box lies on the screen; nothing or less where some of it is in it. */
function distance(box: Box, { x, y, zoom, width, height }: View) {
  const left = box.x * zoom + x
  const top = box.y * zoom + y
  return Math.max(left - width, top - height, -left - box.width * zoom, -top - box.height * zoom)
}

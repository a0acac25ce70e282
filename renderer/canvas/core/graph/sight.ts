import type { CanvasViewport } from '#creative-core/canvas-document'
import type { Box, Size } from './box.ts'

/** A node or an edge: where it lies on the canvas, and whether it is painted. */
export type Sighted = { box: Box; inSight: boolean }
export type View = CanvasViewport & Size & { moves: boolean }

/** In pixels of the screen: a view that moves looks so far ahead. */
const AHEAD = 240

/**
 * While the view rests, all is in sight that a swipe across it could bring near. While it moves, only what it comes
 * near to is added: every change costs a frame its ease.
 */
export function belongsInSight({ box, inSight }: Sighted, view: View) {
  const away = distance(box, view)
  return view.moves ? inSight || away <= AHEAD : away <= Math.max(view.width, view.height) + AHEAD
}

/**
 * Those that come into sight or leave it now. All that reach the view are among them; of the others only so many, the
 * nearest first, and more may be `pending`.
 */
export function sightChanges<T extends Sighted>(things: Iterable<T>, view: View, most: number) {
  const due = [...things].filter(thing => belongsInSight(thing, view) !== thing.inSight)
  due.sort((one, other) => distance(one.box, view) - distance(other.box, view))
  const count = Math.max(most, due.findLastIndex(({ box }) => distance(box, view) <= 0) + 1)
  return { now: due.slice(0, count), pending: due.length > count }
}

/** How far outside of the view a box lies on the screen; nothing or less where some of it is in it. */
export function distance(box: Box, { x, y, zoom, width, height }: CanvasViewport & Size) {
  const left = box.x * zoom + x
  const top = box.y * zoom + y
  return Math.max(left - width, top - height, -left - box.width * zoom, -top - box.height * zoom)
}

import type { CanvasViewport } from '#creative-core/canvas-document'
import type { Box, Size } from '#renderer/canvas/core/graph/box'
import { distance } from '#renderer/canvas/core/graph/sight'

/** A node that does without its body for now. */
export type Late = { id: string; box: Box; asked: boolean; selected: boolean }

/** In pixels of the screen: what is so close to the view has its body. */
const NEAR = 240

export const isNear = (box: Box, view: CanvasViewport & Size) => distance(box, view) <= NEAR

/** Which bodies are needed now, and which may come when there is nothing else to do: each list in its order. */
export function lateTurns(late: readonly Late[], view: CanvasViewport & Size) {
  const placed = late.map(each => ({ ...each, away: distance(each.box, view) }))
  placed.sort((one, other) => one.away - other.away)
  const isDue = ({ away, asked, selected }: (typeof placed)[number]) => asked || selected || away <= NEAR
  const ids = (some: typeof placed) => some.map(({ id }) => id)
  return { now: ids(placed.filter(isDue)), later: ids(placed.filter(each => !isDue(each))) }
}

import type { Size } from '#renderer/canvas/core/graph/box'

type Sides = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

const EDGE = 16
const GAP = 12
/** A node's title and toolbar. */
const ABOVE = 64

/**
 * Below a node's card, above or beside it, wherever the panel fits first. Else it lies on the card: on its lower half
 * at most, or from the larger side, over the toolbar too.
 */
export function placeSecondaryPanel(
  card: Sides | undefined,
  { width, height }: Size,
  view: Size,
  captionTop = 0,
) {
  const highest = Math.max(EDGE, captionTop)
  const between = (least: number, wished: number, most: number) => Math.max(least, Math.min(wished, most))
  const middle = card ? (card.left + card.right) / 2 : view.width / 2
  const left = between(EDGE, middle - width / 2, view.width - width - EDGE)
  const [start, end] = [(card?.bottom ?? 80) + GAP, (card?.top ?? 80) - ABOVE]
  const [below, above, all] = [view.height - start - EDGE, end - highest, view.height - highest - EDGE]

  if (below >= height) return { left, top: start, maxHeight: below }
  if (above >= height) return { left, top: end - height, maxHeight: above }
  if (card && all >= height) {
    const beside = [card.right + GAP, card.left - GAP - width].find(
      x => x >= EDGE && x + width <= view.width - EDGE,
    )
    const top = between(highest, card.top, view.height - height - EDGE)
    if (beside !== undefined) return { left: beside, top, maxHeight: all }
  }
  const low = between(highest, start, view.height - height - EDGE)
  const top = below >= above || (card && low >= (card.top + card.bottom) / 2) ? low : highest
  return { left, top, maxHeight: view.height - top - EDGE }
}

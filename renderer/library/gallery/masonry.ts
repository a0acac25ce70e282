const COLUMN = 200
const GAP = 14
/** The first covers come together, if they don't take longer than this. */
const START = { covers: 10, holdMs: 1200 }
const LONGEST_WAIT_MS = 450

export const columnCount = (width: number) =>
  Math.max(2, Math.min(6, Math.floor((width + GAP) / (COLUMN + GAP))))
export const cardRatio = (ratio = 1) => Math.max(0.5, Math.min(2, ratio))

/** Each card goes to the shortest column. Only earlier cards decide, so none moves when more come. */
export function layOut<Card extends { ratio?: number }>(cards: readonly Card[], count: number) {
  const columns = Array.from({ length: count }, () => ({ height: 0, cards: [] as Card[] }))
  for (const card of cards) {
    const shortest = columns.reduce((best, column) => (column.height < best.height ? column : best))
    shortest.cards.push(card)
    shortest.height += 1 / cardRatio(card.ratio)
  }
  return columns.map(column => column.cards)
}

/** Of the cards that aren't shown yet, in the feed's order, those whose time has come. `readyAt`: it has its cover. */
export function dueCards<Card extends { readyAt?: number }>(
  waiting: readonly Card[],
  now: number,
  /** When the works arrived; absent once a card is shown. */
  startedAt?: number,
) {
  const firstLoading = waiting.findIndex(({ readyAt }) => readyAt === undefined)
  if (firstLoading < 0) return [...waiting]
  if (startedAt !== undefined && now - startedAt < START.holdMs && firstLoading < START.covers) return []
  return waiting.filter(({ readyAt = now }, index) => index < firstLoading || now - readyAt > LONGEST_WAIT_MS)
}

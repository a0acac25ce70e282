import pLimit from 'p-limit'

/** The page has six connections, and a save must find one free. */
const AT_A_TIME = 3

/** The answers, in the order of the items. */
export const fewAtATime = <Item, Answer>(items: readonly Item[], ask: (item: Item) => Promise<Answer>) =>
  pLimit(AT_A_TIME).map(items, ask)

/** A whole number from 0 on, below the one that is given. */
export type Random = (below: number) => number

/** The same seed gives the same numbers. */
export function seededRandom(seed: number): Random {
  let state = seed
  return below => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff
    return (state >> 8) % below
  }
}

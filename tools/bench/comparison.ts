/** Each compares our way with the bare one, both measured in this run. */
export type Comparison = { name: string; unit: string; ours: number; bare: number; goal: string }

/** In milliseconds. */
export async function fastest(work: () => unknown, rounds = 10, prepare?: () => unknown) {
  let best = Infinity
  for (let round = 0; round < rounds; round++) {
    await prepare?.()
    const start = performance.now()
    await work()
    best = Math.min(best, performance.now() - start)
  }
  return best
}

export const median = (values: number[]) => values.toSorted((one, other) => one - other)[values.length >> 1]!

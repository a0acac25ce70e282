/** Lets `width` pieces of work run at a time; the others wait their turn in order. */
export function createLane(width: number) {
  let free = width
  const waiting: (() => void)[] = []
  return async function inLane<T>(work: () => Promise<T>): Promise<T> {
    if (free > 0) free--
    else await new Promise<void>(resolve => waiting.push(resolve))
    try {
      return await work()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else free++
    }
  }
}

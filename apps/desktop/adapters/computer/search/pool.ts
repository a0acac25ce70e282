import { untilAborted } from '#contracts/until-aborted'

/** Runs `size` pieces of work at a time. The others wait in the order in which they came, until their signal fires. */
export function createPool(size: number) {
  const running = new Set<() => void>()
  const waiting = new Set<() => void>()

  function admit() {
    for (const start of waiting) {
      if (running.size === size) return
      waiting.delete(start)
      running.add(start)
      start()
    }
  }

  return async <Result>(work: () => Promise<Result>, signal: AbortSignal) => {
    signal.throwIfAborted()
    const { promise: turn, resolve: start } = Promise.withResolvers<void>()
    waiting.add(start)
    admit()
    try {
      await untilAborted(turn, signal)
      return await work()
    } finally {
      waiting.delete(start)
      running.delete(start)
      admit()
    }
  }
}

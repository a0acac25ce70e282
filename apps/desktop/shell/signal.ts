/*
 * Keeps a set of listeners and calls them in the order they were added.
 */
import type { Off } from '#shell/shell'

/** Listeners of one event, with their answers. */
export function createSignal<Args extends unknown[], Answer = void>() {
  const listeners = new Set<(...args: Args) => Answer>()
  return {
    on(listener: (...args: Args) => Answer): Off {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    // Goes over a copy, so listeners added or removed meanwhile count from the next raise.
    raise: (...args: Args) => [...listeners].map(listener => listener(...args)),
  }
}

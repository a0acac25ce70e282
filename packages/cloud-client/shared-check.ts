import { untilAborted } from '#contracts/until-aborted'

/**
 * One piece of work for any number of waiters. Each may leave early through its own signal; when the last one
 * has left, the work is aborted.
 */
export function createSharedCheck<Result>(work: (signal: AbortSignal) => Promise<Result>) {
  const controller = new AbortController()
  const result = work(controller.signal)
  let waiters = 0
  // a waiter that has left doesn't hear of the failure
  result.catch(() => {})
  return {
    get aborted() {
      return controller.signal.aborted
    },
    abort: () => controller.abort(),
    async join(signal?: AbortSignal) {
      waiters += 1
      try {
        return await untilAborted(result, signal)
      } finally {
        waiters -= 1
        if (waiters === 0) controller.abort()
      }
    },
  }
}

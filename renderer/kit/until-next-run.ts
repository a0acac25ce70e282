import { onWatcherCleanup } from 'vue'

/** Aborts when the watcher that calls it runs again, or ends. Call it before the first `await`. */
export function untilNextRun() {
  const run = new AbortController()
  onWatcherCleanup(() => run.abort())
  return run.signal
}

/** Runs something later; answers how to call it off. */
export type Clock = (ms: number, run: () => void) => () => void

/** Its timers don't keep the app from ending. */
export const systemClock: Clock = (ms, run) => {
  const timer = setTimeout(run, ms).unref()
  return () => clearTimeout(timer)
}

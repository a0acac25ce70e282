/*
 * Gathers jobs by key and runs them together in one animation frame. `enqueue` fills the map and
 * requests a frame if none is waiting; `flush` empties the map and runs what it held, and may also
 * be called by hand. A job that throws is recorded and the remaining jobs continue.
 */
import {
  cancelFrame,
  requestFrame,
  type CancelFrame,
  type RequestFrame,
} from '#renderer/scene-engine/basics/platform'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    frameCommitScheduler: FrameCommitScheduler
  }
}

export type FrameCommitScheduler = ReturnType<typeof createFrameCommitScheduler>

type Options = {
  requestFrame?: RequestFrame
  cancelFrame?: CancelFrame
  onError?(error: unknown, key: unknown): void
}
type JobFailure = { key: unknown; error: unknown }

/** Runs each key's latest job once in the next frame, however often it was enqueued. */
export function createFrameCommitScheduler(options: Options = {}) {
  const { requestFrame: request = requestFrame, cancelFrame: withdraw = cancelFrame, onError } = options
  const pending = new Map<unknown, (now: number) => void>()
  let frame: number | undefined
  let disposed = false
  let lastErrors: JobFailure[] = []

  function enqueue(key: unknown, job: (now: number) => void) {
    if (disposed) throw new Error('FrameCommitScheduler: scheduler has been disposed')
    if (typeof job !== 'function') throw new Error('FrameCommitScheduler: job must be a function')
    // A later job replaces the earlier one but keeps its place in the order.
    pending.set(key, job)
    frame ??= request(flush)
    return pending.size
  }

  function flush(now = performance.now()) {
    const jobs = [...pending]
    const errors: JobFailure[] = []
    // Done before the jobs run, so a job that enqueues again lands in a new frame. After a flush
    // by hand it also withdraws the frame still waiting.
    cancel({ clear: true })
    for (const [key, job] of jobs) {
      try {
        job(now)
      } catch (error) {
        errors.push({ key, error })
        onError?.(error, key)
      }
    }
    lastErrors = errors
    // With three jobs of which one throws, `executed` is 2.
    return { now, executed: jobs.length - errors.length, errors }
  }

  function cancel({ clear = false } = {}) {
    if (frame !== undefined) withdraw(frame)
    frame = undefined
    // Without `clear` the jobs stay and wait for the next `enqueue` or `flush`.
    if (clear) pending.clear()
  }

  return {
    enqueue,
    flush,
    cancel,
    clear: () => pending.clear(),
    getPendingKeys: () => [...pending.keys()],
    getLastErrors: () => [...lastErrors],
    isScheduled: () => frame !== undefined,
    dispose() {
      cancel({ clear: true })
      disposed = true
      lastErrors = []
    },
    get disposed() {
      return disposed
    },
  }
}

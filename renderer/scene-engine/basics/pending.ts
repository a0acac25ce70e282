// Most records are built at once and some arrive later. These let one body serve both, and wait only when it must.

export const isPending = (value: unknown): value is Promise<unknown> =>
  typeof (value as Promise<unknown> | null)?.then === 'function'

export const after = (result: unknown, next: (value: unknown) => unknown) =>
  isPending(result) ? result.then(next) : next(result)

/** Starts all; the result is pending only when one of them is. */
export function allAtOnce<T>(items: T[], run: (item: T) => unknown) {
  const pending = items.map(item => run(item)).filter(isPending)
  if (pending.length === 0) return undefined
  return Promise.allSettled(pending).then(() => Promise.all(pending))
}

export async function inTurn<T>(items: Iterable<T>, run: (item: T) => unknown) {
  for (const item of items) await run(item)
}

/** Runs something whose failure, now or later, must not stop the caller. */
export function attempt(run: () => unknown, onFailure: (error: unknown) => void) {
  try {
    const result = run()
    return isPending(result) ? result.catch(onFailure) : result
  } catch (error) {
    onFailure(error)
  }
}

/** A body that yields whatever it may have to wait for, and gets what became of it. */
export type Steps<T> = Generator<unknown, T, unknown>

/** Runs it like an async function, except that it has gone as far as it can without waiting when this returns. */
export function runSteps<T>(steps: Steps<T>): T | Promise<T> {
  const untilPending = (step: IteratorResult<unknown, T>) => {
    while (!step.done && !isPending(step.value)) step = steps.next(step.value)
    return step
  }
  const first = untilPending(steps.next())
  return first.done ? first.value : goOn(first)

  async function goOn(step: IteratorResult<unknown, T>) {
    while (!step.done) {
      const resume = await Promise.resolve(step.value).then(
        value => () => steps.next(value),
        error => () => steps.throw(error),
      )
      step = untilPending(resume())
    }
    return step.value
  }
}

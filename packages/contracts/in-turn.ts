export type Queue = {
  /** Runs the work once all that came before it has ended. */
  <Result>(work: () => Result | Promise<Result>): Promise<Result>
  /** Once nothing waits any more, also of what comes meanwhile. */
  idle(): Promise<void>
}

/** One piece of work at a time, in the order of arrival. A failure holds nobody up: its own caller hears of it. */
export function createQueue(): Queue {
  let last: Promise<unknown> = Promise.resolve()
  const inTurn = <Result>(work: () => Result | Promise<Result>) => {
    const result = last.then(() => work())
    last = result.catch(() => {})
    return result
  }
  async function idle() {
    for (let seen; seen !== last;) await (seen = last)
  }
  return Object.assign(inTurn, { idle })
}

export type Queues = <Result>(key: string, work: () => Result | Promise<Result>) => Promise<Result>

/** A queue for each key, which is forgotten once it is empty. */
export function createQueues(): Queues {
  const tails = new Map<string, Promise<unknown>>()
  return (key, work) => {
    const result = (tails.get(key) ?? Promise.resolve()).then(() => work())
    const forget = () => void (tails.get(key) === tail && tails.delete(key))
    const tail = result.then(forget, forget)
    tails.set(key, tail)
    return result
  }
}

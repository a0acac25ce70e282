/** Runs tasks one after the other; one that fails doesn't stop those behind it. */
export function createTaskQueue() {
  let last: Promise<unknown> = Promise.resolve()
  return <T>(task: () => Promise<T>): Promise<T> => {
    const result = last.then(task)
    last = result.catch(() => undefined) // whoever asked for it is told
    return result
  }
}

export type KeyLocks = <Result>(key: string, work: () => Promise<Result>) => Promise<Result>

/** Work under one key runs one piece at a time, in the order of arrival; a failure holds nobody up. */
export function createKeyLocks(): KeyLocks {
  const tails = new Map<string, Promise<unknown>>()
  return (key, work) => {
    const result = (tails.get(key) ?? Promise.resolve()).then(work)
    const release = () => void (tails.get(key) === tail && tails.delete(key))
    const tail = result.then(release, release)
    tails.set(key, tail)
    return result
  }
}

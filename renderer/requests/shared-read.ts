import { shallowRef } from 'vue'
import { onWorkspaceScopeReset } from '#renderer/scope'

export type ReadOptions = {
  /** Read anew, whatever is known. */
  force?: boolean
  /** An old value will do at once; a new one is read meanwhile. */
  stale?: boolean
}

/**
 * Something that the whole page reads from the server: by one request at a time, kept while it is fresh, and forgotten
 * when the page turns to another account or project.
 */
export function createSharedRead<Value>(read: (force: boolean) => Promise<Value>, freshMs = Infinity) {
  const current = shallowRef<Value>()
  let readAt = 0
  let running: { result: Promise<Value>; force: boolean } | undefined

  function refresh(force: boolean): Promise<Value> {
    if (running && (running.force || !force)) return running.result
    const own = { force, result: start() }
    running = own
    return own.result

    async function start() {
      try {
        const value = await read(force)
        if (running !== own) return await load() // others have changed it since: this one is old already
        readAt = Date.now()
        return (current.value = value)
      } finally {
        if (running === own) running = undefined
      }
    }
  }

  async function load({ force = false, stale = false }: ReadOptions = {}): Promise<Value> {
    const known = current.value
    if (force || known === undefined) return refresh(force)
    if (Date.now() - readAt < freshMs) return known
    if (!stale) return refresh(false)
    refresh(false).catch(() => {}) // the old value stays
    return known
  }

  /** What is known or being read is old; it stays in view until the next read has ended. */
  function outdate() {
    readAt = -Infinity
    running = undefined
  }

  function forget() {
    current.value = undefined
    running = undefined
  }
  onWorkspaceScopeReset(forget)

  return { current, load, outdate, forget }
}

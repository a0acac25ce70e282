import { failure } from '#contracts/errors'
import { pause } from '#contracts/pause'

/** The first thing that `look` finds, null included, while the page is still coming up. */
export async function waitFor<Found>(look: () => Found | undefined, signal?: AbortSignal, limit = 120_000) {
  for (const end = Date.now() + limit; Date.now() < end; await pause(50)) {
    signal?.throwIfAborted()
    const found = look()
    if (found !== undefined) return found
  }
  throw failure('画布初始化超时', 504)
}

import type { ServerResponse } from 'node:http'

/**
 * For work that is meant to outlive the page, such as a dispatched generation: the handler's promise ends when
 * the response is gone, and the work goes on. A reloaded page waits for everything else that the old one started.
 */
export function outlivePage(response: ServerResponse, work: Promise<unknown>): Promise<unknown> {
  const { promise: gone, resolve } = Promise.withResolvers<void>()
  if (response.destroyed) resolve()
  else response.once('close', resolve)
  return Promise.race([gone, work])
}

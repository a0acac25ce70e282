import type { IncomingMessage, ServerResponse } from 'node:http'

/**
 * For handlers that wait for the cloud service, or whose work is meant to outlive the page: their promise ends when
 * the response is gone, and the work goes on. A reloaded page waits for everything else that the old one started.
 */
export function outlivePage<Call extends [IncomingMessage, ServerResponse, ...unknown[]]>(
  handler: (...call: Call) => Promise<boolean>,
) {
  return (...call: Call): Promise<boolean> => {
    const { promise: gone, resolve } = Promise.withResolvers<true>()
    const [, response] = call
    if (response.destroyed) resolve(true)
    else response.once('close', () => resolve(true))
    return Promise.race([gone, handler(...call)])
  }
}

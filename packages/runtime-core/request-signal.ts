import type { IncomingMessage, ServerResponse } from 'node:http'

/** Runs work that has no use once the client is gone: its signal ends with the connection. */
export async function withRequestSignal<Result>(
  request: IncomingMessage,
  response: ServerResponse,
  signal: AbortSignal | undefined,
  work: (signal: AbortSignal) => Result | Promise<Result>,
): Promise<Result> {
  const client = new AbortController()
  const requestClosed = () => {
    if (!request.complete) client.abort()
  }
  const responseClosed = () => {
    if (!response.writableEnded) client.abort()
  }
  request.on('close', requestClosed)
  response.on('close', responseClosed)
  try {
    if (response.destroyed || (request.destroyed && !request.complete)) client.abort()
    const combined = signal ? AbortSignal.any([signal, client.signal]) : client.signal
    combined.throwIfAborted()
    return await work(combined)
  } finally {
    request.off('close', requestClosed)
    response.off('close', responseClosed)
  }
}

/**
 * For work that is meant to outlive the page, such as a dispatched generation: the handler's promise ends when
 * the response is gone, and the work goes on. The next page waits for everything else that the old one started.
 */
export function outlivePage(response: ServerResponse, work: Promise<unknown>): Promise<unknown> {
  if (response.destroyed) {
    work.catch(() => undefined) // nobody is left to hear of it; the work records its own failure
    return Promise.resolve()
  }
  return Promise.race([work, new Promise<void>(resolve => response.once('close', resolve))])
}

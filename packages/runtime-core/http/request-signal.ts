import type { IncomingMessage, ServerResponse } from 'node:http'
import { onClientGone } from './client-gone.ts'

/** Runs work that has no use once the client is gone: its signal ends with the connection. */
export async function withRequestSignal<Result>(
  request: IncomingMessage,
  response: ServerResponse,
  signal: AbortSignal | undefined,
  work: (signal: AbortSignal) => Result | Promise<Result>,
): Promise<Result> {
  const client = new AbortController()
  const off = onClientGone(request, response, () => client.abort())
  try {
    if (response.destroyed || (request.destroyed && !request.complete)) client.abort()
    const combined = signal ? AbortSignal.any([signal, client.signal]) : client.signal
    combined.throwIfAborted()
    return await work(combined)
  } finally {
    off()
  }
}

import { once } from 'node:events'
import type { ServerResponse } from 'node:http'

const HEARTBEAT_MS = 15_000

export type LineStream<Event> = Disposable & {
  /** Says nothing once the reader has left. */
  send(event: Event): void
  /** Until the reader has caught up, or the signal ends. */
  drained(signal: AbortSignal): Promise<void>
}

/** Answers with one JSON object a line, and keeps the connection alive meanwhile. Disposing of it ends the reply. */
export function openLineStream<Event>(response: ServerResponse): LineStream<Event> {
  response.writeHead(200, {
    'content-type': 'application/x-ndjson; charset=utf-8',
    'cache-control': 'no-store',
    'x-accel-buffering': 'no',
  })
  response.flushHeaders()
  const send = (event: unknown) => {
    if (!response.destroyed && !response.writableEnded) response.write(`${JSON.stringify(event)}\n`)
  }
  const heartbeat = setInterval(send, HEARTBEAT_MS, { type: 'heartbeat' }).unref()
  return {
    send,
    async drained(signal) {
      if (response.writableNeedDrain) await once(response, 'drain', { signal })
    },
    [Symbol.dispose]() {
      clearInterval(heartbeat)
      response.end()
    },
  }
}

import type { ServerResponse } from 'node:http'
import type { AiGenerateEvent } from '#contracts/models/text-models'

const HEARTBEAT = 15_000

/** The reply to a generation. Until it is opened, a failure can still be a plain one with a status. */
export function createEventStream(response: ServerResponse) {
  let heartbeat: NodeJS.Timeout | undefined
  const write = (text: string) => response.destroyed || response.write(text)
  return {
    open() {
      response.writeHead(200, {
        'content-type': 'text/event-stream; charset=utf-8',
        'cache-control': 'no-cache',
        'x-accel-buffering': 'no',
      })
      response.flushHeaders()
      heartbeat = setInterval(() => write(': heartbeat\n\n'), HEARTBEAT).unref()
    },
    send: (event: AiGenerateEvent) => void write(`data: ${JSON.stringify(event)}\n\n`),
    [Symbol.dispose]: () => clearInterval(heartbeat),
  }
}

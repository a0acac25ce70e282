/*
 * Streams a finished answer as server-sent events, cutting each part into small pieces with a
 * short pause after each. The protocol words the events; the code here sets their order and pace
 * and deals with a listener who leaves or a scripted break.
 */
import type { ServerResponse } from 'node:http'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol, Usage } from './protocols.ts'
import type { Answer, Part } from './script.ts'

/** Sends an answer piece by piece, as a model would, for as long as somebody listens. */
export async function speak(response: ServerResponse, protocol: Protocol, answer: Answer, usage: Usage) {
  response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8', 'cache-control': 'no-cache' })
  const heartbeat = setInterval(() => response.write(': heartbeat\n\n'), 15_000)
  const gone = new AbortController()
  // Ends a pending `sleep` at once when the connection closes, which leaves the loop through the
  // `catch`.
  response.once('close', () => gone.abort())
  const send = (events: (object | string)[] = []) => {
    for (const event of events)
      response.write(`data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`)
  }

  try {
    // Sends the headers before the scripted delay, so the client sees the stream open while it
    // waits.
    response.flushHeaders()
    await sleep(answer.delay * 1000, undefined, { signal: gone.signal })
    send(protocol.begin?.())
    for (const [index, part] of answer.parts.entries()) {
      send(protocol.open?.(part, index))
      const pieces = piecesOf(part)
      // Half the pieces, rounded down: 20 words stop after 10, and a single piece is not sent at
      // all.
      const stopAt = answer.cut && index === answer.parts.length - 1 ? pieces.length >> 1 : Infinity
      for (const [number, piece] of pieces.entries()) {
        if (number >= stopAt) break
        send(protocol.delta(part, piece, index))
        await sleep(4, undefined, { signal: gone.signal })
      }
      // Neither `close` nor `end` is sent, so the client sees a broken connection and not a short
      // answer.
      if (stopAt !== Infinity) return void response.destroy()
      send(protocol.close?.(part, index))
    }
    send(protocol.end(answer.parts, usage))
    response.end()
  } catch (error) {
    if (!gone.signal.aborted) throw error
  } finally {
    clearInterval(heartbeat)
  }
}

/** Words, or a few signs of a script that has no spaces. */
const piecesOf = (part: Part) =>
  part.type === 'call' ? [] : (part.text.match(/[\u2e80-\uffef]{1,3}|\s*[^\s\u2e80-\uffef]+|\s+/gu) ?? [])

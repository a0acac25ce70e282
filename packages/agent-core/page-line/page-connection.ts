import type { ServerResponse } from 'node:http'
import type { CanvasControlMessage, CanvasPageState } from '#contracts/agent/canvas-messages'
import type { JsonRecord } from '#contracts/json'
import { untilAborted } from '#contracts/until-aborted'

export type PageIdentity = {
  /** Whose files the page works on. */
  owner: string
  project: string
  /** New for every attempt to connect. */
  connectionId: string
  /** The same for all attempts of one load of the page. */
  viewId: string
  /** The page document's epoch. */
  documentId: string
  /** The account and project for which the chat's agent finds it. A page without takes only outside agents' calls. */
  key?: string
  /** How often the account had changed when the page connected. */
  accountVersion?: number
}

/** How messages are written into the stream that a page holds open. */
export type Wire = {
  headers: Record<string, string>
  write(message: CanvasControlMessage | { type: 'ready' }): string
  heartbeat: string
  heartbeatMs: number
}

/** What the page posts when a call has ended. `canvasId` is the canvas on which it did. */
export type PageOutcome = { result?: unknown; error?: unknown; canvasId?: unknown }

/** `ended` settles when the page has said that the call is over, or is lost; `answer` fails as soon as nobody waits any more. */
export type SentCall = { answer: Promise<PageOutcome>; ended: Promise<unknown> }

/** One page's open stream, and the calls that were handed to it. */
export class PageConnection {
  readonly page: PageIdentity
  state?: CanvasPageState
  revision = 0
  /** Its page document is gone, and holds no files. */
  retired = false
  /** Calls whose end the page hasn't told yet, also when nobody waits for them any more. */
  readonly #calls = new Map<string, PromiseWithResolvers<PageOutcome>>()
  readonly #lost = new AbortController()
  readonly #response: ServerResponse
  readonly #wire: Wire
  readonly #heartbeat: NodeJS.Timeout

  constructor(page: PageIdentity, response: ServerResponse, wire: Wire) {
    this.page = page
    this.#wire = wire
    this.#response = response
    response.writeHead(200, wire.headers)
    response.flushHeaders()
    this.#heartbeat = setInterval(() => this.#write(wire.heartbeat), wire.heartbeatMs).unref()
  }

  /** Aborts when the connection is over. */
  get lost() {
    return this.#lost.signal
  }

  /** What the page runs, or may be running. */
  get running() {
    return [...new Set([...(this.state?.executingCalls ?? []), ...this.#calls.keys()])]
  }

  /** It runs something that was asked on an earlier connection. */
  get hasStrayCalls() {
    return this.running.some(id => !this.#calls.has(id))
  }

  has = (callId: string) => this.#calls.has(callId)

  call(call: { name: string; args: JsonRecord; [target: string]: unknown }, signal: AbortSignal): SentCall {
    const callId = crypto.randomUUID()
    const outcome = Promise.withResolvers<PageOutcome>()
    this.#calls.set(callId, outcome)
    this.send({ type: 'call', callId, ...call })
    const cancel = () => this.has(callId) && this.send({ type: 'cancel', callId })
    signal.addEventListener('abort', cancel, { once: true })
    const ended = untilAborted(outcome.promise, this.lost)
      .catch(() => {}) // whoever waits for the answer hears of it
      .finally(() => signal.removeEventListener('abort', cancel))
    return { answer: untilAborted(outcome.promise, AbortSignal.any([signal, this.lost])), ended }
  }

  /** The page says that a call is over. A state that still names it is older than this. */
  finish(callId: string, outcome: PageOutcome) {
    this.#calls.get(callId)?.resolve(outcome)
    this.#calls.delete(callId)
    if (this.state)
      this.state = {
        ...this.state,
        executingCalls: this.state.executingCalls.filter(id => id !== callId),
      }
  }

  send(message: Parameters<Wire['write']>[0]) {
    this.#write(this.#wire.write(message))
  }

  close(reason: unknown) {
    clearInterval(this.#heartbeat)
    this.#lost.abort(reason)
    this.#response.end()
  }

  #write(text: string) {
    if (!this.#response.destroyed && !this.#response.writableEnded) this.#response.write(text)
  }
}

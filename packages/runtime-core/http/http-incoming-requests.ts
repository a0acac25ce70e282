import type { IncomingMessage, ServerResponse } from 'node:http'
import { failure } from '#contracts/errors'
import { onClientGone } from './client-gone.ts'

export type RequestRegistration = {
  /** Ends with the server only: for work that must be finished although its reader has left. */
  signal: AbortSignal
  /** Ends also when the client goes away. */
  clientSignal: AbortSignal
  abort(reason?: unknown): void
  /** The handler is done; the request counts as answered once its response is over too. */
  finish(): void
}

export type IncomingRequestsOptions = {
  /** Text of the refusals while stopping. */
  unavailable?: string
  /** Whether `stop` cuts responses that are still open. */
  retireResponses?: boolean
}

type Entry = {
  request: IncomingMessage
  response: ServerResponse
  server: AbortController
  released: Promise<void>
}

const signals = new WeakMap<IncomingMessage, AbortSignal>()

/** The signal under which a request is being answered, joined with `extra`. */
export function incomingRequestSignal(request: IncomingMessage, extra?: AbortSignal) {
  const registered = signals.get(request)
  if (!registered || !extra || registered === extra) return registered ?? extra
  return AbortSignal.any([registered, extra])
}

/** The requests that one part of the server is answering. Stopping refuses new ones and waits for these. */
export class HttpIncomingRequests {
  readonly #unavailable: string
  readonly #retireResponses: boolean
  readonly #entries = new Set<Entry>()
  #stopped?: Promise<void>

  constructor({
    unavailable = '服务正在关闭，请稍后重试',
    retireResponses = false,
  }: IncomingRequestsOptions = {}) {
    this.#unavailable = unavailable
    this.#retireResponses = retireResponses
  }

  begin(request: IncomingMessage, response: ServerResponse): RequestRegistration {
    if (this.#stopped) throw failure(this.#unavailable, 503)
    const server = new AbortController()
    const client = new AbortController()
    const signal = incomingRequestSignal(request, server.signal)!
    signals.set(request, signal)

    const { promise: released, resolve } = Promise.withResolvers<void>()
    const entry = { request, response, server, released }
    this.#entries.add(entry)

    const off = onClientGone(request, response, () =>
      client.abort(failure('客户端已断开', 499, { code: 'CLIENT_DISCONNECTED' })),
    )
    const release = () => {
      off()
      if (!request.complete) request.destroy()
      this.#entries.delete(entry)
      resolve()
    }
    let finished = false
    return {
      signal,
      get clientSignal() {
        return AbortSignal.any([signal, client.signal])
      },
      abort: reason => server.abort(reason),
      finish() {
        if (finished) return
        finished = true
        if (response.writableFinished || response.destroyed) release()
        else response.once('close', release)
      },
    }
  }

  stop() {
    return (this.#stopped ??= this.#stop())
  }

  async #stop() {
    const entries = [...this.#entries]
    for (const { request, response, server } of entries) {
      server.abort(failure(this.#unavailable, 503))
      if (!request.complete) request.destroy()
      if (this.#retireResponses && !response.writableEnded) response.destroy()
    }
    await Promise.all(entries.map(entry => entry.released))
  }
}

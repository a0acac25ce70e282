import type { ServerResponse } from 'node:http'
import { captureCanvasControlTarget, isCanvasStop } from '#contracts/agent/canvas-control'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { McpCallMessage, McpControlMessage, McpPageState } from '#contracts/mcp/control-messages'
import { getLocale, runWithLocale, t, translate } from '#runtime-core/translation'
import { assertRoom } from './lanes.ts'

export type PageIdentity = {
  /** New for every attempt to connect. */
  id: string
  /** The same for all attempts of one load of the page. */
  viewId: string
  documentId: string
  projectId: string
  owner: string
}

type PageCall = {
  message: McpCallMessage
  /** Both do nothing to a call that has its answer. */
  settle(outcome: { result?: unknown; error?: unknown }): void
  interrupt(reason: string): void
  dispatched?: true
}

const KEEPALIVE_MS = 20_000

/** One page's open stream. The page gets one call at a time; those that stop something go past the others. */
export class PageConnection {
  readonly page: PageIdentity
  state: McpPageState | null = null
  revision = 0
  closed = false
  /** It stays here when it is cancelled, until the page says that it has ended. */
  pending?: PageCall
  queue: PageCall[] = []
  /** Calls that the state may still name, although the page has confirmed their end. */
  readonly settledCalls = new Set<string>()
  readonly #stops = new Map<string, PageCall>()
  readonly #response: ServerResponse
  readonly #keepalive: NodeJS.Timeout
  #idle?: PromiseWithResolvers<void>

  constructor(page: PageIdentity, response: ServerResponse) {
    this.page = page
    this.#response = response.writeHead(200, {
      'content-type': 'text/event-stream; charset=utf-8',
      'cache-control': 'no-cache, no-transform',
      connection: 'keep-alive',
      'x-accel-buffering': 'no',
    })
    this.#keepalive = setInterval(() => response.write(': keepalive\n\n'), KEEPALIVE_MS).unref()
    this.#send({ type: 'ready' })
  }

  /** What the page runs, or may be running. */
  get running() {
    const ids = [
      ...(this.state?.executingCalls ?? []),
      ...(this.pending ? [this.pending.message.callId] : []),
    ]
    return ids.filter(id => !this.settledCalls.has(id))
  }

  /** The page runs something that nobody waits for here. */
  get hasStrayCalls() {
    return this.running.some(id => id !== this.pending?.message.callId)
  }

  call(name: string, args: JsonRecord, signal: AbortSignal) {
    const isStop = isCanvasStop({ name, args })
    assertRoom(isStop ? this.#stops.size : this.queue.length)
    const callId = crypto.randomUUID()
    const locale = getLocale() // an interruption comes from somebody else's request
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const call: PageCall = {
      message: { type: 'call', callId, name, args, ...captureCanvasControlTarget(this.state) },
      settle: ({ result = null, error }) =>
        error === undefined ? resolve(result) : reject(failure(String(error || '画布操作失败'))),
      interrupt: reason =>
        reject(
          failure(
            runWithLocale(locale, () => interruption(translate(reason), call)),
            409,
          ),
        ),
    }
    const cancel = () => {
      call.interrupt(signal.reason?.message || '画布调用已停止等待')
      if (this.#stops.delete(callId) || this.pending === call) this.#send({ type: 'cancel', callId })
      else this.queue = this.queue.filter(other => other !== call)
    }

    signal.addEventListener('abort', cancel, { once: true })
    if (signal.aborted) cancel()
    else if (isStop) this.#stops.set(callId, this.#dispatch(call))
    else if (this.pending) this.queue.push(call)
    else this.pending = this.#dispatch(call)
    return promise.finally(() => signal.removeEventListener('abort', cancel))
  }

  find(callId: string) {
    return this.pending?.message.callId === callId ? this.pending : this.#stops.get(callId)
  }

  finish(callId: string, outcome: { result?: unknown; error?: unknown }) {
    this.find(callId)?.settle(outcome)
    this.#stops.delete(callId)
    if (this.pending?.message.callId !== callId) return
    this.#idle?.resolve()
    this.#idle = undefined
    const next = this.queue.shift()
    this.pending = next && this.#dispatch(next)
  }

  /** The end of the call that the page has now. */
  async idle() {
    if (this.pending) await (this.#idle ??= Promise.withResolvers()).promise
  }

  close(reason: string) {
    this.closed = true
    clearInterval(this.#keepalive)
    for (const call of [this.pending, ...this.#stops.values(), ...this.queue.splice(0)])
      call?.interrupt(reason)
    this.#idle?.reject(failure('画布连接已断开，无法确认操作已停止；项目尚未删除，请稍后重试', 409))
    this.#response.end()
  }

  #dispatch(call: PageCall) {
    call.dispatched = true
    this.#send(call.message)
    return call
  }

  #send(message: McpControlMessage) {
    if (!this.closed) this.#response.write(`data: ${JSON.stringify(message)}\n\n`)
  }
}

const interruption = (reason: string, { dispatched }: PageCall) =>
  dispatched
    ? t`${reason}；已下发操作的结果待确认，可能已经保存；请先读取画布、节点或任务状态，不要直接重复执行`
    : t`${reason}；操作尚未下发到画布，未执行`

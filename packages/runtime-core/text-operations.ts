import { failure } from '#contracts/errors'
import { untilAborted } from '#contracts/until-aborted'

const abortError = (message: string) => new DOMException(message, 'AbortError')

/**
 * One request to a text model. Before it is dispatched it ends with its reader; afterwards it goes on when it was
 * told to, because the model's answer is already being paid for.
 */
export class TextOperation {
  readonly signal: AbortSignal
  readonly done: Promise<void>
  dispatched = false
  connected = true
  readonly #reader = new AbortController()
  readonly #finish: () => void
  #keepAfterDisconnect = false
  #sending = false

  constructor(service: AbortSignal, release: (operation: TextOperation) => void) {
    this.signal = AbortSignal.any([service, this.#reader.signal])
    const { promise, resolve } = Promise.withResolvers<void>()
    this.done = promise
    this.#finish = () => {
      release(this)
      resolve()
    }
  }

  continueAfterDisconnect(keep: boolean) {
    this.#keepAfterDisconnect = keep
  }

  disconnect(reason: unknown = abortError('文本读取连接已断开')) {
    this.connected = false
    if (!this.dispatched || !this.#keepAfterDisconnect) this.#reader.abort(reason)
  }

  /** Sends the request, once. */
  async dispatch(send: () => Promise<void> | void) {
    this.signal.throwIfAborted()
    if (!this.connected) throw abortError('文本读取连接已断开')
    if (this.dispatched || this.#sending) throw failure('原文本请求已经派发，未重复提交', 409)
    this.#sending = true
    try {
      await send()
      this.dispatched = true
    } finally {
      this.#sending = false
    }
  }

  wait<Value>(promise: Promise<Value>) {
    return untilAborted(promise, this.signal)
  }

  finish() {
    this.#finish()
  }
}

/** The text-model requests in progress, some of which outlive the page that asked. */
export class TextOperations {
  readonly #service = new AbortController()
  readonly #operations = new Map<TextOperation, (() => void) | undefined>()
  #stopped?: Promise<void>

  get active() {
    return this.#operations.size
  }

  begin(onStop?: () => void) {
    if (this.#service.signal.aborted) throw failure('服务正在关闭，请稍后重试', 503)
    const operation = new TextOperation(this.#service.signal, ended => this.#operations.delete(ended))
    this.#operations.set(operation, onStop)
    return operation
  }

  async settled() {
    await Promise.all([...this.#operations.keys()].map(operation => operation.done))
  }

  stop() {
    return (this.#stopped ??= this.#stop())
  }

  async #stop() {
    const settled = this.settled()
    const callbacks = [...this.#operations.values()]
    this.#service.abort(abortError('文本服务正在关闭'))
    for (const onStop of callbacks) {
      try {
        onStop?.()
      } catch {
        // one caller's clean-up must not keep the others from stopping
      }
    }
    await settled
  }
}

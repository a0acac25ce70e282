import { failure } from '#contracts/errors'

/** One request to a text model. It ends with its reader, unless it has been paid for and is told to go on. */
export class TextOperation {
  readonly signal: AbortSignal
  readonly done: Promise<void>
  /** Ends the operation; whoever began it calls this on every way out. */
  readonly finish: () => void
  dispatched = false
  connected = true
  #reader = new AbortController()
  #outlivesReader = false

  constructor(service: AbortSignal, release: () => void) {
    const { promise, resolve } = Promise.withResolvers<void>()
    this.signal = AbortSignal.any([service, this.#reader.signal])
    this.done = promise
    this.finish = () => {
      release()
      resolve()
    }
  }

  continueAfterDisconnect(goesOn: boolean) {
    this.#outlivesReader = goesOn
  }

  disconnect(reason: unknown = readerGone()) {
    this.connected = false
    if (!this.dispatched || !this.#outlivesReader) this.#reader.abort(reason)
  }

  /** Runs what comes last before the request leaves, which it does only once. */
  async dispatch(prepare: () => unknown) {
    this.signal.throwIfAborted()
    if (!this.connected) throw readerGone()
    if (this.dispatched) throw failure('原文本请求已经派发，未重复提交', 409)
    await prepare()
    this.dispatched = true
  }
}

/** The running requests to text models, which may outlive their pages but not the service. */
export class TextOperations {
  #service = new AbortController()
  #live = new Map<TextOperation, (() => void) | undefined>()
  #stopped?: Promise<void>

  get active() {
    return this.#live.size
  }

  begin(onStop?: () => void) {
    if (this.#service.signal.aborted) throw failure('服务正在关闭，请稍后重试', 503)
    const operation: TextOperation = new TextOperation(this.#service.signal, () =>
      this.#live.delete(operation),
    )
    this.#live.set(operation, onStop)
    return operation
  }

  async settled() {
    await Promise.all(this.#live.keys().map(({ done }) => done))
  }

  stop() {
    if (this.#stopped) return this.#stopped
    this.#stopped = this.settled()
    this.#service.abort(new DOMException('文本服务正在关闭', 'AbortError'))
    for (const onStop of this.#live.values()) onStop?.()
    return this.#stopped
  }
}

const readerGone = () => new DOMException('文本读取连接已断开', 'AbortError')

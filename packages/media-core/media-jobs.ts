import { untilAborted } from '#contracts/until-aborted'
import type { MediaRequest } from './media-files.ts'

/**
 * `confirm` comes before anything lasting is written: it fails when nobody may have the result any more.
 */
export type MediaWork<Result> = (signal: AbortSignal, confirm: () => Promise<void>) => Promise<Result>

type Job = {
  controller: AbortController
  signal: AbortSignal
  result: Promise<unknown>
  /** Each tests whether its reader still wants the result, and may have it. */
  readers: Set<() => Promise<void>>
}

/** Runs media work a few at a time. Equal requests share one job, which ends when its last reader leaves. */
export class MediaJobs {
  readonly #concurrency: number
  readonly #timeout?: number
  readonly #lifetime = new AbortController()
  readonly #jobs = new Map<string, Job>()
  readonly #waiting: (() => void)[] = []
  #active = 0

  /** `timeoutMs` counts from the request, waiting included. */
  constructor(concurrency: number, { timeoutMs }: { timeoutMs?: number } = {}) {
    const valid = (count: number) => Number.isSafeInteger(count) && count >= 1
    if (!valid(concurrency)) throw new Error('媒体处理并行数无效')
    if (timeoutMs !== undefined && !valid(timeoutMs)) throw new Error('媒体处理期限无效')
    this.#concurrency = concurrency
    this.#timeout = timeoutMs
  }

  get signal() {
    return this.#lifetime.signal
  }

  get size() {
    return this.#jobs.size
  }

  has(key: string) {
    return this.#jobs.has(key)
  }

  async run<Result>(
    key: string,
    work: MediaWork<Result>,
    { signal, check }: MediaRequest = {},
  ): Promise<Result> {
    const assertWanted = () => {
      this.signal.throwIfAborted()
      signal?.throwIfAborted()
    }
    assertWanted()
    let job = this.#jobs.get(key)
    while (job?.signal.aborted) {
      // two jobs of one key would write the same file
      await untilAborted(settled(job.result), signal)
      assertWanted()
      job = this.#jobs.get(key)
    }
    job ??= this.#start(key, work)

    const reader = async () => {
      signal?.throwIfAborted()
      await check?.()
      signal?.throwIfAborted()
    }
    job.readers.add(reader)
    try {
      const result = await untilAborted(job.result, signal)
      await reader()
      return result as Result
    } finally {
      job.readers.delete(reader)
      if (!job.readers.size && this.#jobs.get(key) === job) job.controller.abort()
    }
  }

  /** Waits for one of the places and gives the function that frees it. */
  async enter(signal: AbortSignal) {
    signal.throwIfAborted()
    const leave = once(() => {
      const next = this.#waiting.shift()
      if (next) next()
      else this.#active--
    })
    if (this.#active < this.#concurrency) {
      this.#active++
      return leave
    }
    const { promise: admitted, resolve } = Promise.withResolvers<void>()
    this.#waiting.push(resolve)
    try {
      await untilAborted(admitted, signal)
      return leave
    } catch (error) {
      const place = this.#waiting.indexOf(resolve)
      if (place < 0) leave()
      else this.#waiting.splice(place, 1)
      throw error
    }
  }

  async stop() {
    this.#lifetime.abort()
    await Promise.all([...this.#jobs.values()].map(job => settled(job.result)))
  }

  #start(key: string, work: MediaWork<unknown>) {
    const controller = new AbortController()
    const limits = this.#timeout ? [AbortSignal.timeout(this.#timeout)] : []
    const signal = AbortSignal.any([this.signal, controller.signal, ...limits])
    const readers: Job['readers'] = new Set()

    const execute = async () => {
      await Promise.resolve() // the first reader joins before anything runs
      const leave = await this.enter(signal)
      try {
        signal.throwIfAborted()
        return await work(signal, () => confirm(signal, readers))
      } finally {
        leave()
      }
    }
    const result = execute().finally(() => this.#jobs.delete(key))
    const job = { controller, signal, readers, result }
    this.#jobs.set(key, job)
    void settled(result) // its readers may all have left
    return job
  }
}

/** One reader who may have the result is enough. */
async function confirm(signal: AbortSignal, readers: Job['readers']) {
  let refusal: unknown = new DOMException('媒体已没有读取者', 'AbortError')
  for (const reader of [...readers]) {
    signal.throwIfAborted()
    try {
      await reader()
      signal.throwIfAborted()
      return
    } catch (error) {
      refusal = error
    }
  }
  signal.throwIfAborted()
  throw refusal
}

const settled = (promise: Promise<unknown>) =>
  promise.then(
    () => undefined,
    () => undefined,
  )

function once(action: () => void) {
  let done = false
  return () => {
    if (!done) action()
    done = true
  }
}

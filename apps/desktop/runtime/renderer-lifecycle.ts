import type { IncomingMessage, ServerResponse } from 'node:http'
import { failure } from '#contracts/errors'

export type RendererLifecycleOptions = {
  /** A page has gone; called again once all its requests have settled. */
  detached?: (epoch: string) => unknown
  /** Everything the page had asked for has settled. */
  drained?: (epoch: string) => unknown
}

type Epoch = {
  id: string
  /** The page before this one has drained. */
  ready: Promise<void>
  jobs: Set<Promise<unknown>>
  responses: Set<ServerResponse>
  gone: AbortController
}

/**
 * Ties requests to the page document that sends them: those of a page that is gone are refused, and a new page's
 * wait until the old one's have settled, so that it reads what the old page saved last.
 */
export type RendererLifecycle = ReturnType<typeof createRendererLifecycle>

export function createRendererLifecycle({ detached, drained }: RendererLifecycleOptions = {}) {
  let current: Epoch | undefined
  let everCommitted = false
  let retired: Promise<void> = Promise.resolve()

  function committed() {
    retire()
    everCommitted = true
    current = {
      id: crypto.randomUUID(),
      ready: retired,
      jobs: new Set(),
      responses: new Set(),
      gone: new AbortController(),
    }
  }

  function retire() {
    const epoch = current
    if (!epoch) return
    current = undefined
    epoch.gone.abort(pageChanged())
    void notify(detached, epoch.id)
    for (const response of epoch.responses) response.destroy()
    retired = drain(epoch)
  }

  async function drain({ id, ready, jobs }: Epoch) {
    await ready
    await Promise.allSettled(jobs)
    await notify(detached, id)
    await notify(drained, id)
  }

  /** Runs the handler of a request when the page that sent it is the one in the window. */
  async function run<Result>(
    request: IncomingMessage,
    response: ServerResponse,
    handler: () => Promise<Result>,
  ): Promise<Result> {
    const { method, url = '' } = request
    if (!everCommitted || !url.startsWith('/api/')) return handler()
    const id = request.headers['x-quorvex-document']
    const reads = method === 'GET' || method === 'HEAD'
    if (id === undefined && reads && !url.includes('/control/')) return handler()

    const epoch = current
    if (!epoch || id !== epoch.id) throw pageChanged()
    epoch.responses.add(response)
    response.once('close', () => epoch.responses.delete(response))

    const job = epoch.ready.then(() => {
      if (current !== epoch) throw pageChanged()
      return handler()
    })
    epoch.jobs.add(job)
    try {
      return await job
    } finally {
      epoch.jobs.delete(job)
    }
  }

  function epoch() {
    if (!current) throw pageChanged()
    return current.id
  }

  /** Whether the window's page has this id, which nobody else gets to know. */
  const shows = (id: unknown) => current !== undefined && id === current.id

  /** For work that outlives its request, but not the page that is in the window now. */
  const signal = () => current?.gone.signal

  return { committed, retire, run, epoch, shows, signal, wait: () => retired }
}

const pageChanged = () => failure('工作区页面已更新，本次旧页面请求未执行，请重新读取', 409)

/** A listener's failure must not hold up the next page. */
async function notify(listener: ((epoch: string) => unknown) | undefined, id: string) {
  try {
    await listener?.(id)
  } catch (error) {
    console.error('Document epoch listener failed:', error)
  }
}

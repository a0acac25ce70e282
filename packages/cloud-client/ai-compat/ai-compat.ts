/*
 * Answers the app's AI routes: two model lists and one streamed generation. `handle` picks a route
 * by method and path, and turns a failure into a JSON error as long as no headers have been sent.
 * Generations pass through `streamText`, which callers may also use directly; it ties the reader's
 * connection to an operation, checks the session and leaves the answer to `streamAnswer`. One set
 * of operations is shared by these streams, so `stop`, `active` and `settled` speak for them
 * together.
 */
import { hash } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { failure, type StatusError } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { modelProfileLocale } from '#contracts/models/model-profiles'
import { readModelJson } from '#runtime-core/request-body'
import type { RouteHelpers } from '#runtime-core/routes'
import { TextOperations } from '#runtime-core/text-operations'
import { getLocale } from '#runtime-core/translation'
import { assertWorkspaceRequest } from '#runtime-core/workspace-request'
import type { AiSession } from './host-services.ts'
import { ownMediaModels, ownTextModels } from './model-lists.ts'
import { streamAnswer, type TextSources } from './stream-text.ts'

type Helpers = Pick<RouteHelpers, 'json' | 'sameOrigin'>

/**
 * Lists of models and streamed generations. A cloud service gives its `host` and serves the app's own models with
 * them; the desktop gives the user's `providers`.
 */
export function createAiCompat<Session extends AiSession>(sources: TextSources<Session>) {
  const { host, providers } = sources
  const operations = new TextOperations()

  /** `payload` is the body where the caller has read it already. */
  async function streamText(
    request: IncomingMessage,
    response: ServerResponse,
    session: Session,
    { payload, signal }: { payload?: JsonRecord; signal?: AbortSignal } = {},
  ) {
    // A response that has already closed will not emit `close` again, so the listener below would
    // never hear of it.
    if (response.writableEnded || response.destroyed) return
    signal?.throwIfAborted()
    // The callback destroys a request whose body is still arriving and leaves a fully received one
    // alone.
    const operation = operations.begin(() => request.complete || request.destroy())
    const disconnect = () => operation.disconnect(signal?.reason)
    response.once('close', disconnect)
    signal?.addEventListener('abort', disconnect)
    try {
      // The login check comes before the body is read, and inside the `try`, so a refusal still
      // finishes the operation.
      if (session.role !== 'user' || !session.userId) throw failure('请先登录后使用文本模型', 401)
      await host?.cloudServices.assertTextIdentity(session)
      // A request body can be consumed only once, so a caller that has read it must hand it over
      // as `payload`.
      const body = payload ?? ((await readModelJson(request, undefined, operation.signal)) as JsonRecord)
      await streamAnswer(sources, { response, session, body, operation })
    } finally {
      // The caller's signal may outlive this answer, so its listener is taken off too, whether the
      // answer succeeded or failed.
      response.off('close', disconnect)
      signal?.removeEventListener('abort', disconnect)
      operation.finish()
    }
  }

  // `refreshing` is the fetch under way, shared by readers who come meanwhile. `refreshed` turns
  // true once the first has ended, even in failure, so a broken catalogue doesn't hold up later
  // readers.
  let refreshing: Promise<unknown> | undefined
  let refreshed = false
  /** Only the first readers wait for the catalogue; later ones get the last while the next is fetched. */
  async function refreshCatalogue() {
    // Cleared when it ends, so the next reader starts another fetch. Without a host or its refresh
    // method this stays undefined and nobody waits.
    refreshing ??= host?.cloudServices
      .refreshUpstreamMediaCatalog?.()
      .catch(() => {}) // the last catalogue still serves
      .finally(() => ([refreshing, refreshed] = [undefined, true]))
    if (!refreshed) await refreshing
  }

  type Answer = (
    request: IncomingMessage,
    response: ServerResponse,
    session: Session,
    helpers: Helpers,
  ) => Promise<void>
  const routes: Record<string, Answer> = {
    async 'GET /api/ai/models'(_request, response, session, { json }) {
      // The app's own models come first, then the user's; a source that is absent adds nothing.
      const data = [...(host ? ownTextModels(host, session) : []), ...((await providers?.models()) ?? [])]
      json(response, 200, { code: 200, message: 'ok', data })
    },
    async 'GET /api/ai/media/models'(request, response, session, { json }) {
      await refreshCatalogue()
      const body = {
        code: 200,
        message: 'ok',
        data: host ? ownMediaModels(host, session, descriptionLocale(request)) : [],
      }
      // The tag is derived from the whole body, so a change of language or of any listed model
      // gives a new one. The quotes belong to it and are part of the comparison.
      const etag = `"${hash('sha256', JSON.stringify(body), 'base64url').slice(0, 32)}"`
      // The header may hold several tags, and weak ones count as equal: `W/"a", "b"` becomes `"a"`
      // and `"b"`.
      const known = request.headers['if-none-match']?.split(',').map(tag => tag.trim().replace(/^W\//, ''))
      if (known?.includes(etag)) response.writeHead(304, { etag, 'cache-control': 'no-store' }).end()
      else json(response, 200, body, { etag })
    },
    async 'POST /api/ai/generate'(request, response, session, helpers) {
      assertWorkspaceRequest(request, helpers)
      await streamText(request, response, session)
    },
  }

  return {
    async handle(
      request: IncomingMessage,
      response: ServerResponse,
      session: Session,
      url: URL,
      helpers: Helpers,
    ) {
      // The query string is not part of the key. An unknown route gives false without touching the
      // response, so the caller can try elsewhere.
      const answer = routes[`${request.method} ${url.pathname}`]
      await answer?.(request, response, session, helpers).catch(error => {
        // A status can no longer be set once headers are out, so the error goes on to the caller.
        if (response.headersSent) throw error
        const { status = 500, message } = error as Partial<StatusError>
        helpers.json(response, status, { code: status, message: message || 'AI 请求失败' })
      })
      return Boolean(answer)
    },
    streamText,
    stop: () => operations.stop(),
    active: () => operations.active,
    settled: () => operations.settled(),
  }
}

/** The language of the models' descriptions. */
export function descriptionLocale({ headers }: IncomingMessage) {
  // Takes the first language listed, without weighing the others: `zh-CN,zh;q=0.9` gives `zh-CN`.
  return modelProfileLocale((headers['accept-language'] ?? getLocale()).split(/[,;]/)[0])
}

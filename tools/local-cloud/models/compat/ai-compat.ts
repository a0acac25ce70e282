/*
 * Answers three routes for the app's own models: the text list, the media list and a streamed
 * generation. A request is looked up by method and path, and its handler either replies or throws,
 * which becomes a JSON error as long as no headers are out. The streams object holds the running
 * generations; its other methods are handed on to the caller beside handle.
 */
import { hash } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { descriptionLocale } from '#cloud-client/text-streams/reader-language'
import { createTextStreams } from '#cloud-client/text-streams/text-streams'
import { failure, type StatusError } from '#contracts/errors'
import type { RouteHelpers } from '#runtime-core/http/routes'
import { assertWorkspaceRequest } from '#runtime-core/http/workspace-request'
import type { AiHost, AiSession } from './host-services.ts'
import { ownMediaModels, ownTextModels } from './model-lists.ts'
import { connectOwnModels } from './own-models.ts'

type Helpers = Pick<RouteHelpers, 'json' | 'sameOrigin'>

/** What a cloud service answers of the app's own models: their lists, and streamed generations. */
export function createAiCompat<Session extends AiSession>({ host }: { host: AiHost<Session> }) {
  const { cloudServices } = host
  const { streamText, ...streams } = createTextStreams<Session>({
    connect: connectOwnModels(host),
    assertIdentity(session) {
      if (session.role !== 'user' || !session.userId) throw failure('请先登录后使用文本模型', 401)
      return cloudServices.assertTextIdentity(session)
    },
  })

  let refreshing: Promise<unknown> | undefined
  let refreshed = false
  /** Only the first readers wait for the catalogue; later ones get the last while the next is fetched. */
  async function refreshCatalogue() {
    // Requests that come during a fetch share it, and its end clears the slot so that the next
    // request starts another. A failed fetch also sets refreshed, so a broken upstream delays only
    // the first readers.
    refreshing ??= cloudServices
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
  // Handlers must be async: a plain throw before the promise exists would slip past the catch in
  // handle.
  const routes: Record<string, Answer> = {
    async 'GET /api/ai/models'(_request, response, session, { json }) {
      json(response, 200, { code: 200, message: 'ok', data: ownTextModels(host, session) })
    },
    async 'GET /api/ai/media/models'(request, response, session, { json }) {
      await refreshCatalogue()
      const data = ownMediaModels(host, session, descriptionLocale(request))
      const body = { code: 200, message: 'ok', data }
      // Hashes the whole body, so any change in the list gives a new tag.
      const etag = `"${hash('sha256', JSON.stringify(body), 'base64url').slice(0, 32)}"`
      // The header may list several tags, and the weak mark is dropped because only the quoted
      // part is compared.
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
    ...streams,
    async handle(
      request: IncomingMessage,
      response: ServerResponse,
      session: Session,
      url: URL,
      helpers: Helpers,
    ) {
      // Without an exact match nothing is written and handle gives false, which leaves the
      // response to the caller.
      const answer = routes[`${request.method} ${url.pathname}`]
      // After the headers a second reply is impossible, so the error goes on to the caller. Before
      // that, an error without a status counts as 500.
      await answer?.(request, response, session, helpers).catch(error => {
        if (response.headersSent) throw error
        const { status = 500, message } = error as Partial<StatusError>
        helpers.json(response, status, { code: status, message: message || 'AI 请求失败' })
      })
      return Boolean(answer)
    },
  }
}

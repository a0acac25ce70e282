/*
 * The HTTP listener checks a request step by step, then lets the areas and finally the built
 * page's files answer it. A check refuses by throwing, so nothing behind it runs, and errors from
 * any depth meet in one catch that turns them into a JSON reply. Paths for which an area has its
 * own credentials skip the cookie and the tie to a page, but not the host check. The request's
 * registration spans all of this and is finished even after a failure.
 */
import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http'
import { BOOT_PAGE, TOKEN_COOKIE } from '#contracts/desktop/boot-page'
import { failure } from '#contracts/errors'
import { DISK_FULL, isDiskFull, isUnwritable, UNWRITABLE } from '#runtime-core/disk-trouble'
import type { HttpIncomingRequests } from '#runtime-core/http/http-incoming-requests'
import { json } from '#runtime-core/http/json-reply'
import { readJsonRequest } from '#runtime-core/http/request-body'
import { currentProject, withRequestProject } from '#runtime-core/http/request-project'
import type { Area, RouteHelpers } from '#runtime-core/http/routes'
import { resolveRequestLocale, runWithLocale } from '#runtime-core/translation'
import { requiresDesktopProject } from './project-requirement.ts'
import type { RendererLifecycle } from './renderer-lifecycle.ts'
import { createWebFiles } from './web-files.ts'

export type FrameOptions = {
  address: string
  token: string
  /** Where everything is stored. */
  directory: string
  webRoot: string
  areas: Area[]
  requests: HttpIncomingRequests
  renderer: RendererLifecycle
}

/** The road of every request: admitted, tied to its page and project, offered to the areas, answered once. */
export function createFrame(options: FrameOptions): RequestListener {
  const { address, token, directory, areas, requests, renderer } = options
  const serveWebFile = createWebFiles(options.webRoot)
  const helpers: RouteHelpers = {
    json,
    readJson: (request, maxBytes, signal) => readJsonRequest(request, { maxBytes, signal }),
    sameOrigin(request) {
      // Stricter than the check made for every page request: a missing Origin header is refused
      // here too.
      if (request.headers.origin !== address) throw refused(403)
    },
  }

  return withRequestProject(async (request, response) => {
    let registration
    try {
      // Begun inside the try, so that a failure to register is answered as well; there is then
      // nothing to finish.
      registration = requests.begin(request, response)
      const locale = resolveRequestLocale(request.headers['accept-language'])
      await runWithLocale(locale, () => answer(request, response))
    } catch (error) {
      replyWithError(request, response, worded(error, directory))
    } finally {
      registration?.finish()
    }
  })

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = URL.parse(request.url ?? '', address)
    if (!url) throw failure('请求格式无效', 400)
    request.url = url.pathname + url.search // one spelling of a path for every test below
    const { pathname } = url

    // Such an area must check its callers itself, since the token is not asked for on its paths.
    const guest = areas.some(area => area.ownCredentials?.(pathname))
    if (!guest && pathname !== BOOT_PAGE) assertToken(request)
    if (`http://${request.headers.host}` !== address) throw refused(421)
    if (guest) return dispatch(request, response, url)
    // Browsers leave Origin out of ordinary GET requests, so its absence counts as the server's
    // own.
    if ((request.headers.origin ?? address) !== address) throw refused(403)
    if (pathname === BOOT_PAGE) return serveBootPage(response)

    await renderer.run(request, response, async () => {
      // The result is dropped; the call matters only by throwing before an area is reached.
      if (pathname.startsWith('/api/') && requiresDesktopProject(pathname)) currentProject()
      await dispatch(request, response, url)
    })
  }

  function assertToken({ headers }: IncomingMessage) {
    const cookies = headers.cookie?.split('; ') ?? []
    // the page's streams come without the cookie, to have connections of their own
    const known =
      cookies.includes(`${TOKEN_COOKIE}=${token}`) || renderer.shows(headers['x-quorvex-document'])
    if (!known) throw refused(401)
  }

  async function dispatch(request: IncomingMessage, response: ServerResponse, url: URL) {
    // The first area that returns something truthy has answered, so the order of the areas decides
    // between two that know the same path.
    for (const area of areas) if (await area.handle?.(request, response, url, helpers)) return
    // An unknown API path ends here and doesn't reach the web files.
    if (url.pathname.startsWith('/api/')) throw failure('接口不存在', 404)
    await serveWebFile(request, response, url.pathname)
  }
}

const refused = (status: number) => failure('请求被拒绝，请刷新页面后重试', status)

function serveBootPage(response: ServerResponse) {
  response
    .writeHead(200, {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy': "default-src 'none'",
      'cache-control': 'no-store',
    })
    .end('<!doctype html><title>Quorvex</title>')
}

/** Another program holds a database, and did so for as long as a store waits. */
const SQLITE_BUSY = 5

/** The words of a disk or a database help nobody. */
function worded(error: unknown, directory: string) {
  if (isDiskFull(error)) return failure(DISK_FULL, 507, { cause: error })
  if (isUnwritable(error, directory)) return failure(UNWRITABLE, 507, { cause: error })
  // SQLite keeps the primary code in the low byte of an extended one: 261 is 256 + 5 and counts as
  // busy. An error without errcode gives NaN, which the mask makes 0, so it passes through
  // unchanged.
  const code = Number((error as { errcode?: number } | undefined)?.errcode) & 0xff
  return code === SQLITE_BUSY ? failure('请求失败，请稍后重试', 503, { cause: error }) : error
}

/** What reading from or writing to a client fails with once it has left. */
const LEFT = ['ECONNRESET', 'ERR_STREAM_PREMATURE_CLOSE', 'ERR_STREAM_UNABLE_TO_PIPE']

function replyWithError(request: IncomingMessage, response: ServerResponse, error: unknown) {
  // Anything can be thrown, even null, hence the empty object.
  const { status, message, errorExplanation, activeRequestId, name, code } = (error ?? {}) as Record<
    string,
    unknown
  >
  const clientLeft = response.destroyed && (name === 'AbortError' || LEFT.includes(String(code)))
  // A status marks an expected refusal, which isn't logged. The query is cut from the logged
  // address.
  if (status === undefined && !clientLeft) console.error(request.method, request.url?.split('?')[0], error)
  if (response.headersSent || response.destroyed) {
    response.destroy() // a stream that failed must not look complete
    return
  }
  // A status outside 400 to 599 becomes 500, and the code is then withheld: a file error's ENOENT,
  // say, stays out of the reply.
  const valid = Number.isInteger(status) && Number(status) >= 400 && Number(status) < 600
  json(response, valid ? Number(status) : 500, {
    error: message,
    ...(valid && typeof code === 'string' ? { code } : {}),
    ...(errorExplanation ? { errorExplanation } : {}),
    ...(activeRequestId ? { activeRequestId } : {}),
  })
}

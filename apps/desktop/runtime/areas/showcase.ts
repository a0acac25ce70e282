import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { incomingRequestSignal } from '#runtime-core/http-incoming-requests'
import type { Area } from '#runtime-core/routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** What a player needs to read a clip in pieces. */
const PASSED_HEADERS = ['content-type', 'content-length', 'content-range', 'accept-ranges', 'etag']

/** Pictures and clips of the showcase, which the service offers to everybody. */
export function createShowcaseArea({ cloud }: RuntimeServices): Area {
  async function forward({ request, response, url }: RouteCall) {
    const { range } = request.headers
    const file = await cloud.publicFile(url.pathname, {
      headers: range ? { range } : {},
      signal: incomingRequestSignal(request),
    })
    const headers = PASSED_HEADERS.flatMap(name => {
      const value = file.headers.get(name)
      return value ? [[name, value]] : []
    })
    response.writeHead(file.status, {
      ...Object.fromEntries(headers),
      'x-content-type-options': 'nosniff',
      'cache-control': 'public, max-age=3600',
    })
    if (file.body) await pipeline(Readable.fromWeb(file.body as ReadableStream), response)
    else response.end()
  }

  return { handle: routeTable({ 'GET /showcase/films/:file': forward }) }
}

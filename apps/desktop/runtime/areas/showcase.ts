/*
 * A GET for a showcase film becomes a request to the cloud service, whose answer is streamed back
 * piece by piece. The range header goes out and the service's status comes back unchanged, so a
 * player can ask for part of a clip.
 */
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { forwardedFileHeaders } from '#runtime-core/file-headers'
import { incomingRequestSignal } from '#runtime-core/http-incoming-requests'
import type { Area } from '#runtime-core/routes'
import { type RouteCall, routeTable } from '#runtime/route-table'
import type { RuntimeServices } from '#runtime/services'

/** Pictures and clips of the showcase, which the service offers to everybody. */
export function createShowcaseArea({ cloud }: RuntimeServices): Area {
  async function forward({ request, response, url }: RouteCall) {
    const { range } = request.headers
    const file = await cloud.publicFile(url.pathname, {
      headers: range ? { range } : {},
      signal: incomingRequestSignal(request),
    })
    // Later keys win: a cache-control among the forwarded headers would replace this hour.
    response.writeHead(file.status, {
      'cache-control': 'public, max-age=3600',
      ...forwardedFileHeaders(file),
    })
    // The pipeline ends the response itself; without a body that has to happen here.
    if (file.body) await pipeline(Readable.fromWeb(file.body as ReadableStream), response)
    else response.end()
  }

  return { handle: routeTable({ 'GET /showcase/films/:file': forward }) }
}

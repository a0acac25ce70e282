import type { OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { localizeErrorResponse } from '#runtime-core/translation'

/** Writes one complete JSON reply, with its error texts in the language of the request. */
export function json(
  response: ServerResponse,
  status: number,
  body: unknown,
  headers: OutgoingHttpHeaders = {},
) {
  const { req: request } = response
  const text = JSON.stringify(localizeErrorResponse(body, status, request.headers['accept-language']))
  // a refused upload would otherwise go on through the connection that the next request wants
  const unread = status >= 400 && !request.complete && request.httpVersionMajor === 1
  response
    .writeHead(status, {
      'content-type': 'application/json; charset=utf-8',
      'cache-control': 'no-store',
      'x-content-type-options': 'nosniff',
      'content-length': Buffer.byteLength(text),
      ...headers,
      ...(unread && { connection: 'close' }),
    })
    .end(text)
}

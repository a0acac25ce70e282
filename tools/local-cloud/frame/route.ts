import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import type { ZodType } from 'zod'
import { failure } from '#contracts/errors'
import { readBytesRequest } from '#runtime-core/http/request-body'

export type Call = {
  request: IncomingMessage
  response: ServerResponse
  url: URL
  /** The named parts of the route's path. */
  params: Record<string, string>
  /** Who asks; on an open route empty for a stranger. */
  account: string
}

export type Route = {
  /** `POST /api/things/:id`; a last part `:rest*` takes everything that follows. */
  at: string
  /** Answers strangers too. */
  open?: true
  /** Gives the JSON reply, or nothing when it has answered by itself. */
  answer(call: Call): unknown
}

export type MatchedRoute = { route: Route; params: Record<string, string> }

/** Finds the route for a method and path; HEAD is answered by the GET route. */
export function createRouter(routes: Route[]) {
  const table = routes.map(route => {
    const [method = '', path = ''] = route.at.split(' ')
    const pattern = path
      .replaceAll('.', '\\.')
      .replace(/:(\w+)\*/g, '(?<$1>.+)')
      .replace(/:(\w+)/g, '(?<$1>[^/]+)')
    return { method, pattern: new RegExp(`^${pattern}$`), route }
  })
  return (method: string, path: string): MatchedRoute | null => {
    const wanted = method === 'HEAD' ? 'GET' : method
    for (const row of table) {
      const match = row.method === wanted ? row.pattern.exec(path) : null
      if (match) return { route: row.route, params: decodeAll(match.groups ?? {}) }
    }
    return null
  }
}

function decodeAll(params: Record<string, string>) {
  try {
    return Object.fromEntries(
      Object.entries(params).map(([name, value]) => [name, decodeURIComponent(value)]),
    )
  } catch (cause) {
    throw failure('请求地址无效', 400, { cause })
  }
}

/** Reads the JSON body and keeps the fields that `schema` knows. */
export async function readInput<T>(request: IncomingMessage, schema: ZodType<T>, limit = 1024 * 1024) {
  const body = await readBytesRequest(request, { maxBytes: limit, tooLargeMessage: '请求内容过大' })
  try {
    return schema.parse(JSON.parse(String(body)))
  } catch (cause) {
    throw failure('请求内容无法识别', 400, { cause })
  }
}

export function sendJson(
  response: ServerResponse,
  status: number,
  value: unknown,
  headers: OutgoingHttpHeaders = {},
) {
  const body = Buffer.from(JSON.stringify(value))
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'content-length': body.length,
    ...headers,
  })
  response.end(body)
}

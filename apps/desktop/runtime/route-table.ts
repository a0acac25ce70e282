import type { IncomingMessage, ServerResponse } from 'node:http'
import type { RouteHandler, RouteHelpers } from '#runtime-core/http/routes'

export type RouteCall = {
  request: IncomingMessage
  response: ServerResponse
  url: URL
  /** The values of the path's `:name` segments, decoded. */
  params: Record<string, string>
  helpers: RouteHelpers
}

/** Answers with the JSON body it returns, or writes the response itself and returns nothing. */
export type Route = (call: RouteCall) => unknown

/**
 * Routes by method and path, such as "POST /api/things/:id". What changes something is refused to other origins.
 */
export function routeTable(
  table: Record<`${'GET' | 'HEAD' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'} /${string}`, Route>,
) {
  const routes = Object.entries(table).map(([key, route]) => {
    const [method = '', path = ''] = key.split(' ')
    return { method, segments: path.split('/'), route }
  })
  // every request goes through the tables of all areas, so most routes are passed over by this alone
  const alike = Map.groupBy(routes, ({ method, segments }) => `${method} ${segments.length}`)

  const handle: RouteHandler = (request, response, url, helpers) => {
    const segments = url.pathname.split('/')
    for (const { segments: pattern, route } of alike.get(`${request.method} ${segments.length}`) ?? []) {
      const params = match(pattern, segments)
      if (params) return answer(route, { request, response, url, params, helpers })
    }
    return notOurs
  }
  return handle
}

const notOurs = Promise.resolve(false)

async function answer(route: Route, call: RouteCall) {
  const { request, response, helpers } = call
  if (request.method !== 'GET' && request.method !== 'HEAD') helpers.sameOrigin(request)
  const body = await route(call)
  if (body !== undefined) helpers.json(response, 200, body)
  return true
}

/** Both have as many segments. */
function match(pattern: string[], segments: string[]) {
  if (!pattern.every((part, at) => (part.startsWith(':') ? segments[at] : part === segments[at]))) return null
  const params: Record<string, string> = {}
  for (const [at, part] of pattern.entries()) {
    if (!part.startsWith(':')) continue
    try {
      params[part.slice(1)] = decodeURIComponent(segments[at]!)
    } catch {
      return null // no path of ours
    }
  }
  return params
}

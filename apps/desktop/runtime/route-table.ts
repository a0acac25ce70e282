import type { IncomingMessage, ServerResponse } from 'node:http'
import type { RouteHandler, RouteHelpers } from '#runtime-core/routes'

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

  const handle: RouteHandler = async (request, response, url, helpers) => {
    const segments = url.pathname.split('/')
    for (const { method, segments: pattern, route } of routes) {
      const params = method === request.method ? match(pattern, segments) : null
      if (!params) continue
      if (method !== 'GET' && method !== 'HEAD') helpers.sameOrigin(request)
      const body = await route({ request, response, url, params, helpers })
      if (body !== undefined) helpers.json(response, 200, body)
      return true
    }
    return false
  }
  return handle
}

function match(pattern: string[], segments: string[]) {
  if (pattern.length !== segments.length) return null
  const params: Record<string, string> = {}
  for (const [index, part] of pattern.entries()) {
    const segment = segments[index] ?? ''
    if (part.startsWith(':')) {
      if (!segment) return null
      try {
        params[part.slice(1)] = decodeURIComponent(segment)
      } catch {
        return null // no path of ours
      }
    } else if (part !== segment) return null
  }
  return params
}

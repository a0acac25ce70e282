import { byRoute, type Endpoint } from '#contracts/api/endpoint'
import { recordOf } from '#contracts/json'
import { assertWorkspaceRequest } from '#runtime-core/http/workspace-request'
import type { Route, RouteCall } from './route-table.ts'

/** A row for each entry of an area's table: it gets the input as the entry reads it, and gives what the entry says. */
type Answers<Api> = {
  [Name in keyof Api]: Api[Name] extends Endpoint<infer Input, infer Output>
    ? (input: Input, call: RouteCall) => Output | Promise<Output>
    : never
}

/** Rows for `routeTable`, from one of the tables in `contracts/api`. No body may be longer than `maxBytes`. */
export function apiRoutes<Api extends Record<string, Endpoint>>(
  api: Api,
  answers: Answers<Api>,
  maxBytes?: number,
) {
  const routes = Object.entries(api).map(([name, { method, path, read }]) => {
    const answer = answers[name as keyof Api] as (input: object, call: RouteCall) => unknown
    const route: Route = async call => answer(read ? read(await givenIn(call, maxBytes)) : {}, call)
    return [`${method} ${path}`, route]
  })
  return Object.fromEntries(routes) as Record<`${Endpoint['method']} /${string}`, Route>
}

/** As `apiRoutes`, where only the page's own code may change anything. These answers say `ok` besides. */
export function pageRoutes<Api extends Record<string, Endpoint>>(
  ...[api, answers, maxBytes]: Parameters<typeof apiRoutes<Api>>
) {
  const routes = Object.entries(apiRoutes(api, answers, maxBytes)).map(([key, answer]) => {
    const route: Route = async call => {
      if (call.request.method !== 'GET') assertWorkspaceRequest(call.request, call.helpers)
      return { ok: true, ...((await answer(call)) as object | undefined) }
    }
    return [key, route]
  })
  return Object.fromEntries(routes) as ReturnType<typeof apiRoutes>
}

/** Rows that answer their requests themselves: one route for each entry of a table, or the same for all. */
export const passedOn = <Api extends Record<string, Endpoint>>(
  api: Api,
  routes: Route | Record<keyof Api, Route>,
) =>
  byRoute(api, name => (typeof routes === 'function' ? routes : routes[name])) as ReturnType<typeof apiRoutes>

async function givenIn({ request, url, params, helpers }: RouteCall, maxBytes?: number) {
  const given =
    request.method === 'GET'
      ? Object.fromEntries(url.searchParams)
      : await helpers.readJson(request, maxBytes)
  return { ...recordOf(given), ...params }
}

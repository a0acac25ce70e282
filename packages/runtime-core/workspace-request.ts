import type { IncomingHttpHeaders, IncomingMessage } from 'node:http'
import { failure } from '#contracts/errors'
import type { RouteHelpers } from './routes.ts'

/** The mark that the page's own code puts on a request, and a foreign page's form can't. */
export function isWorkspaceRequest(headers: IncomingHttpHeaders) {
  return headers['x-quorvex-workspace'] === '1'
}

export function assertWorkspaceRequest(request: IncomingMessage, { sameOrigin }: RouteHelpers) {
  sameOrigin(request)
  if (!isWorkspaceRequest(request.headers)) throw failure('请求被拒绝，请刷新页面后重试', 403)
}

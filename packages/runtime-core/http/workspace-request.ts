import type { IncomingMessage } from 'node:http'
import { failure } from '#contracts/errors'
import { isWorkspaceRequest } from '#contracts/workspace/workspace-request'
import type { RouteHelpers } from './routes.ts'

/** Takes a change only from the page's own code: a foreign page's form can't carry its mark. */
export function assertWorkspaceRequest(
  request: IncomingMessage,
  { sameOrigin }: Pick<RouteHelpers, 'sameOrigin'>,
) {
  sameOrigin(request)
  if (!isWorkspaceRequest(request.headers)) throw failure('请求被拒绝，请刷新页面后重试', 403)
}

/*
 * Serves the paths under `/api/mcp/`: a page opens its event line here, posts its canvas state and
 * the results of calls, and can settle a call afterwards, while a status route tells whether
 * access is on and who is connected. The returned handler picks a route by method and path and
 * spreads the object it gives, if any, into the JSON reply. Posts of state and of results share
 * one reader, which checks request, project and switch before it looks for the connection among
 * `pages`. Reports and settlements then go to `line`.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { PageConnection } from '#agent-core/page-line/page-connection'
import type { PageLine } from '#agent-core/page-line/page-line'
import type { CanvasPageState } from '#contracts/agent/canvas-messages'
import { mcpPagesApi } from '#contracts/api/mcp'
import { failure, type StatusError } from '#contracts/errors'
import { isRecord, type JsonRecord } from '#contracts/json'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'
import { projectNow } from '#runtime-core/http/request-project'
import type { RouteHandler, RouteHelpers } from '#runtime-core/http/routes'
import { assertWorkspaceRequest } from '#runtime-core/http/workspace-request'
import type { McpActivity } from './activity.ts'
import type { McpOptions } from './mcp-options.ts'
import type { McpPages } from './pages.ts'

type ControlCall = {
  request: IncomingMessage
  response: ServerResponse
  url: URL
  helpers: RouteHelpers
  projectId: string
}

/**
 * A line to a page that takes only outside agents' calls, and what every page posts for them. The app's own page takes
 * them on the line of the chat's agent.
 */
export function createControlRoutes(
  options: McpOptions,
  line: PageLine,
  pages: McpPages,
  activity: McpActivity,
): RouteHandler {
  async function assertEnabled() {
    if (!(await options.isEnabled())) throw failure('MCP 已关闭，请在设置中开启', 403)
  }

  // The connection is looked for within the request's own project, so an id that belongs to
  // another project ends in the same 404 as an unknown one.
  async function readPost({ request, helpers, projectId }: ControlCall) {
    assertWorkspaceRequest(request, helpers)
    const body = (await helpers.readJson(request)) as JsonRecord
    await options.assertProjectAccess(projectId)
    await assertEnabled()
    const connection = pages.inProject(projectId).find(({ page }) => page.connectionId === body.connectionId)
    if (!connection) throw failure('控制连接不存在', 404)
    return { body, connection }
  }

  // Nothing is reported until revision, paths and call ids have all passed. `isSafeInteger`
  // converts nothing, so 0, 1.5 and "3" are each refused as a revision.
  function applyControlState(connection: PageConnection, { revision, state }: JsonRecord) {
    if (!Number.isSafeInteger(revision) || Number(revision) < 1 || !isRecord(state))
      throw failure('控制状态格式无效')
    const { retainedPaths: paths = [], executingCalls: calls = [] } = state
    if (!Array.isArray(paths) || !paths.every(isWorkspacePath)) throw failure('控制状态中的文件路径无效')
    // The arrow matters: `every` hands the index on as a second argument, which `isId` would take
    // for `most`, and the first id would then fail against a limit of 0.
    if (!Array.isArray(calls) || calls.length > 64 || !calls.every(id => isId(id)))
      throw failure('控制状态中的操作标识无效')
    // `state` is spread last, so a page that sends `ready: false` overrides the default, and one
    // that leaves out `executingCalls` reports an empty list.
    line.report(connection, Number(revision), {
      ready: true,
      executingCalls: calls,
      ...state,
    } as CanvasPageState)
  }

  const routes: Record<string, (call: ControlCall) => Promise<object | void>> = {
    async [`GET ${mcpPagesApi.status.path}`]({ projectId }) {
      await options.assertProjectAccess(projectId)
      // With access off this answers with an empty list where the other routes throw 403, so the
      // state of the switch can still be read.
      const enabled = await options.isEnabled()
      return { enabled, connections: enabled ? pages.inProject(projectId).map(pages.describe) : [] }
    },

    async 'GET /api/mcp/control/events'({ request, response, url, helpers, projectId }) {
      // a page's own GET names no origin
      assertWorkspaceRequest(request, request.headers.origin ? helpers : { sameOrigin() {} })
      await activity.assertProjectOpen(projectId)
      await assertEnabled()
      // Ids from the query are cut to 64 characters, whereas a longer document header is refused
      // below. A missing or empty `viewId` falls back to the connection's id.
      const idOf = (name: string) => url.searchParams.get(name)?.slice(0, 64)
      const connectionId = idOf('connectionId')
      if (!connectionId) throw failure('缺少连接标识')
      const documentId = String(request.headers['x-quorvex-document'] ?? '')
      if (documentId.length > 64) throw failure('页面标识无效')
      // The client may have gone during the awaits above; a connection for a dead response is not
      // registered.
      if (!response.destroyed)
        pages.connect(
          {
            connectionId,
            viewId: idOf('viewId') || connectionId,
            documentId,
            project: projectId,
            owner: options.owner(),
          },
          response,
        )
    },

    async 'POST /api/mcp/control/state'(call) {
      const { body, connection } = await readPost(call)
      applyControlState(connection, body)
    },

    async 'POST /api/mcp/control/result'(call) {
      const { body, connection } = await readPost(call)
      const callId = String(body.callId)
      if (!connection.has(callId)) throw failure('控制命令已取消或不存在', 404)
      // State goes in before the call is finished, so whoever waits for the call finds the page's
      // new state already reported. If the state is malformed this throws, and the call stays
      // open.
      if ('state' in body || 'revision' in body) applyControlState(connection, body)
      connection.finish(callId, body)
    },

    // Needs neither a live connection nor the switch, unlike the other posts, so a call can be
    // settled after its page's line has closed. The project comes from the body for the same
    // reason that `owner` does: both must be those of the call, not of the moment.
    async [`POST ${mcpPagesApi.settled.path}`]({ request, helpers }) {
      assertWorkspaceRequest(request, helpers)
      const { owner, projectId, viewId, callId } = (await helpers.readJson(request, 4096)) as JsonRecord
      if (!isId(viewId) || !isId(callId) || !isId(projectId, 256)) throw failure('操作完成标识无效')
      if (owner !== options.owner()) throw failure('工作区账号已切换，原操作状态未修改', 409)
      await options.assertProjectAccess(projectId).catch((error: StatusError) => {
        if (error.status !== 404) throw error // of a project that is gone, nothing is left to settle
      })
      const error = '画布操作已完成，但结果未回传，请重新读取画布或节点状态确认'
      line.settle({ owner: options.owner(), project: projectId, viewId }, callId, { error })
    },
  }

  return async (request, response, url, helpers) => {
    if (!url.pathname.startsWith('/api/mcp/')) return false
    activity.assertRunning()
    const route = routes[`${request.method} ${url.pathname}`]
    if (!route) throw failure('MCP 控制接口不存在', 404)
    const body = await route({
      request,
      response,
      url,
      helpers,
      projectId: projectNow(),
    })
    // A route that has sent its own headers gets no JSON on top; one that returns nothing is
    // answered with `{ ok: true }`.
    if (!response.headersSent) helpers.json(response, 200, { ok: true, ...body })
    return true
  }
}

const isId = (value: unknown, most = 64): value is string =>
  typeof value === 'string' && value !== '' && value.length <= most

/*
 * Decides whether a request belongs to the agent and routes it, either to the conversation
 * handlers or to the line with the canvas page. Each request first holds the scope it began in,
 * made of project, account version and workspace owner, and steps that must not cross a change of
 * scope test it again after waiting. Conversation requests then get that scope's runtime with a
 * settled index, while control requests reach `canvasControl` under the scope's key.
 */
import type { AgentCall } from '#agent-core/agent-call'
import type { DurableAgentOptions } from '#agent-core/scopes/durable-options'
import { createScopes } from '#agent-core/scopes/scopes'
import { conversationsApi, pageLineApi } from '#contracts/api/agent'
import { failure, statusOf } from '#contracts/errors'
import { isWorkspaceRequest } from '#contracts/workspace/workspace-request'
import { projectNow } from '#runtime-core/http/request-project'
import { conversationRoutes } from './conversation-routes.ts'

export type DurableAgentApi = ReturnType<typeof createDurableAgentApi>

const CONTROL_EVENTS = `GET ${pageLineApi.listen.path}`
const CONTROL_POSTS: Record<string, 'updateState' | 'result'> = {
  [`POST ${pageLineApi.state.path}`]: 'updateState',
  [`POST ${pageLineApi.result.path}`]: 'result',
}

/** The conversations of a signed-in user, and the line to the canvas page on which their tools work. */
export function createDurableAgentApi(options: DurableAgentOptions) {
  const { identity, canvasControl, workspaceOwner } = options
  let accountVersion = 0
  // Passed as a function, so the scopes read the present version and not the 0 it starts with.
  const scopes = createScopes(options, () => accountVersion)

  /** Says whether it has answered. */
  async function handle(call: AgentCall) {
    const { request, response, url, helpers } = call
    const route = `${request.method} ${url.pathname}`
    const isControl = route === CONTROL_EVENTS || route in CONTROL_POSTS
    // Without an identity, or for a route of neither kind, the request is left to others with
    // false, before any check can refuse it.
    if (!identity() || !(isControl || route in conversationRoutes)) return false
    // a page's own GET carries no origin
    if (request.method !== 'GET' || (isControl && request.headers.origin)) helpers.sameOrigin(request)
    // Reading a conversation by GET is exempt, but the control line needs the workspace marker
    // even for its GET.
    if ((request.method !== 'GET' || isControl) && !isWorkspaceRequest(request.headers))
      throw failure('会话已刷新，请重试', 403)

    const answer = await (isControl ? control(call, route) : converse(call, route))
    // A boolean means the handler has dealt with the response itself or declined; only an object
    // is written here as JSON.
    if (typeof answer === 'boolean') return answer
    helpers.json(response, 200, answer)
    return true
  }

  /** The scope in which a request began, and a test that it still is the present one. */
  function holdScope(moved: string) {
    const name = scopes.nameNow()
    const owner = workspaceOwner()
    // Fails if the project or the workspace owner has changed since the request began, with the
    // message fitting the caller.
    async function assertHeld() {
      scopes.assertUsable(name)
      if (projectNow() !== name.project || workspaceOwner() !== owner) throw failure(moved, 409)
      await options.assertProject(name.project)
    }
    return { name, owner, assertHeld }
  }

  async function converse(call: AgentCall, route: string) {
    const { name, owner, assertHeld } = holdScope('工作区已切换，请重试')
    // an answer can set paid work going, for whoever is signed in by then
    async function assertScope() {
      // Other conversation routes pass at once, so the repeated checks in `about` cost them
      // nothing.
      if (route !== `POST ${conversationsApi.answer.path}`) return
      await assertHeld()
      if (call.request.headers['x-workspace-owner'] !== owner)
        throw failure('工作区账号已切换，请刷新页面', 403)
    }
    await assertScope()
    const runtime = await scopes.runtimeOf(name)
    // Handlers look conversations up in the index straight away, so it is settled first.
    await runtime.index.settle()
    return conversationRoutes[route]!({ ...call, runtime, assertScope })
  }

  async function control({ request, response, url, body }: AgentCall, route: string) {
    const { name, owner, assertHeld } = holdScope('工作区已切换，请重新连接')
    const { key, project } = name
    await assertHeld()
    if (route !== CONTROL_EVENTS) {
      const posted = await body()
      // The body may arrive slowly. Without this second check, a result could be applied after the
      // project had been switched.
      await assertHeld()
      canvasControl[CONTROL_POSTS[route]!](key, posted, name.accountVersion)
      return { ok: true }
    }

    const connectionId = url.searchParams.get('connectionId') || crypto.randomUUID()
    // A page that names no view is known by its connection id, itself made up here if the page
    // sent none.
    const viewId = url.searchParams.get('viewId') || connectionId
    const documentId = String(request.headers['x-quorvex-document'] ?? '')
    if ([connectionId, viewId, documentId].some(id => id.length > 64)) throw failure('画布连接标识无效')
    const connection = {
      project,
      accountVersion: name.accountVersion,
      owner,
      connectionId,
      viewId,
      documentId,
    }
    canvasControl.connect(key, response, connection)
    // the page will ask for its conversations next
    if (!response.destroyed)
      scopes.runtimeOf(name).catch(error => {
        // Only a warning, with a code or status instead of the full error: the canvas line is
        // already connected and does not depend on the runtime being ready.
        console.warn('[agent-native] 后台恢复尚未就绪', error?.code ?? statusOf(error) ?? 'unknown')
      })
    return true
  }

  return {
    handle,
    accountChanged() {
      // Raised before the scopes are told, so that they already read the new version while they
      // handle the change.
      accountVersion++
      return scopes.accountChanged()
    },
    prepareProjectRemoval: scopes.prepareProjectRemoval,
    cancelProjectRemoval: scopes.cancelProjectRemoval,
    finishProjectRemoval: scopes.finishProjectRemoval,
    close: scopes.close,
  }
}

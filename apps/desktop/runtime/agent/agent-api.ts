/*
 * Answers the `/api/agent` requests in two steps: with an account, the durable API is asked first,
 * and what it doesn't take goes to a table of routes keyed by method and path. Both sides share
 * the conversation files, the canvas control and the models, while the file-based turns also share
 * a lock and the map of live turns. That map tells which conversations are running, and which
 * turns to abort when a project is removed. Stopping ends the registered requests and the durable
 * API together.
 */
import { join } from 'node:path'
import { type AgentCall, type AgentRoute, conversationKey } from '#agent-core/agent-call'
import { createAgentCanvasControl } from '#agent-core/canvas/canvas-control'
import { createFileTurns, type LiveFileTurns } from '#agent-core/file-turns/file-turns'
import type { DurableAgentApi } from '#agent-core/routes/durable-api'
import { createConversationFiles } from '#agent-core/single-file/conversation-files'
import { createFileRoutes } from '#agent-core/single-file/file-routes'
import type { TurnServices } from '#agent-core/turns/turn-context'
import { createTurnRoutes } from '#agent-core/turns/turn-routes'
import { conversationsApi, mentionsApi, pageLineApi } from '#contracts/api/agent'
import { failure } from '#contracts/errors'
import { createQueues } from '#contracts/in-turn'
import type { JsonRecord } from '#contracts/json'
import { pageResultForModel } from '#media-core/agent-tools/director-preview'
import { prepareNodeReferences } from '#media-core/agent-tools/node-references'
import { HttpIncomingRequests } from '#runtime-core/http/http-incoming-requests'
import { withWorkspaceProject } from '#runtime-core/http/request-project'
import type { Area, RouteHandler } from '#runtime-core/http/routes'
import { assertWorkspaceRequest } from '#runtime-core/http/workspace-request'
import { LOCAL_USER } from '#runtime-core/local-user'
import { failuresOf, throwFailures } from '#runtime-core/settle'
import type { ProjectHolder, RuntimeServices } from '#runtime/services'
import { mediaRoot } from '#workspace-core/media-root'
import { createAgentModels } from './agent-models.ts'
import { answerMentionQuery } from './mention-source.ts'
import type { Personalization } from './personalization.ts'
import { createTurnTools, mediaSource } from './turn-tools.ts'

/** Everything under `/api/agent`. A signed-in user's conversations are durable ones, which are asked first. */
export function createAgentApi(services: RuntimeServices, personalization: Personalization) {
  const { files, cloud, pageLine } = services
  const requests = new HttpIncomingRequests({ unavailable: 'Agent 服务正在关闭，请稍后重试' })
  const canvasControl = createAgentCanvasControl(pageLine)
  const models = createAgentModels(services)
  const lock = createQueues()
  const liveTurns: LiveFileTurns = new Map()
  const conversationFiles = createConversationFiles({
    workspaceFiles: files,
    sessionDirectory: () => join(mediaRoot(), '.agent-sessions', LOCAL_USER),
    // A conversation without an entry gives undefined here and so counts as not running, as does a
    // turn that is already closed.
    isRunning: file => liveTurns.get(conversationKey(file))?.closed === false,
  })

  // its library takes a while to load, and the first page doesn't need it
  let loaded: Promise<DurableAgentApi> | undefined
  // Callers that come while it loads share one promise, so a single API is created. `loaded` stays
  // undefined until the first need, which lets an account change or a shutdown skip an API that
  // nobody used.
  const durable = () =>
    (loaded ??= Promise.all([import('#agent-core/routes/durable-api'), import('./durable-options.ts')]).then(
      ([{ createDurableAgentApi }, { durableOptions }]) =>
        createDurableAgentApi(
          durableOptions(services, { conversationFiles, canvasControl, models, personalization }),
        ),
    ))

  const turns = {
    conversationFiles,
    resolveModel: models.resolveAgentModel,
    prepareReferences: (references, signal) =>
      prepareNodeReferences({ ...mediaSource(services, signal), references }),
    pageResultForModel,
  } satisfies TurnServices
  const fileTurns = createFileTurns({
    ...turns,
    lock,
    liveTurns,
    createTools: createTurnTools(services),
    promptTexts: personalization.promptTexts,
  })
  // These three paths are reached when the durable API hasn't taken the call. Keeping them in the
  // table makes the answer 401 instead of the 404 for an unknown path.
  const signedOut = async () => Promise.reject(failure('请先登录', 401))
  const routes: Record<string, AgentRoute> = {
    ...createFileRoutes(conversationFiles, lock),
    ...createTurnRoutes(turns, fileTurns.answer),
    ...fileTurns.routes,
    [`GET ${mentionsApi.ask.path}`]: async ({ url }) => ({
      data: await answerMentionQuery(files, url.searchParams),
    }),
    [`GET ${conversationsApi.observe.path}`]: signedOut,
    [`GET ${pageLineApi.listen.path}`]: signedOut,
    [`POST ${conversationsApi.submit.path}`]: signedOut,
  }

  async function answer(call: AgentCall) {
    const { request, response, url, helpers, signal } = call
    if (cloud.account && (await (await durable()).handle(call))) return
    // The durable API may have taken a while to load or to decline, so a client that has left by
    // now starts no route.
    signal.throwIfAborted()
    const route = routes[`${request.method} ${url.pathname}`]
    if (!route) throw failure('Agent 接口不存在', 404)
    if (request.method !== 'GET') assertWorkspaceRequest(request, helpers)
    const body = await route(call)
    // A route that returns undefined gets no JSON written here.
    if (body !== undefined) helpers.json(response, 200, body)
  }

  const handle: RouteHandler = async (request, response, url, helpers) => {
    if (!url.pathname.startsWith('/api/agent')) return false
    const registration = requests.begin(request, response)
    // it may have left while the frame held it back
    if (response.destroyed) registration.abort(failure('客户端已断开', 499))
    let read: Promise<unknown> | undefined
    // A request stream can be read only once, so the durable API and a route after it share the
    // first read. The limit of the first caller holds for both.
    const body = (limit?: number) => (read ??= helpers.readJson(request, limit)) as Promise<JsonRecord>
    try {
      await answer({ request, response, url, helpers, body, signal: registration.clientSignal })
      return true
    } finally {
      registration.finish()
    }
  }

  // The removal has two stages: this one halts the project's turns and collects its session files,
  // and deletes nothing itself. The caller then runs `finish` or `cancel`.
  const prepareProjectRemoval: ProjectHolder['prepareProjectRemoval'] = async project => {
    const stores = await durable()
    const cancel = () => stores.cancelProjectRemoval(project)
    try {
      await stores.prepareProjectRemoval(project)
      const sessions = await withWorkspaceProject(project, async () => {
        // With an empty file name the key serves as the prefix of the project's conversations, so
        // it is computed inside the project's context.
        const running = [...liveTurns].filter(([key]) => key.startsWith(conversationKey('')))
        // The comma aborts a turn before handing over its end, so all are told to stop before the
        // first is waited for.
        await Promise.all(running.map(([, turn]) => (turn.abort(), turn.end.promise)))
        return conversationFiles.sessionFiles()
      })
      async function finish() {
        await stores.finishProjectRemoval(project)
        for (const session of sessions) await conversationFiles.removeSession(session)
      }
      return { finish, cancel }
    } catch (error) {
      // This also covers a preparation that failed halfway in the stores.
      cancel()
      throw error
    }
  }

  async function closeDurable() {
    // first, so that no tool takes the channel's end for its own failure and lets the turn go on
    const closing = (await loaded)?.close()
    canvasControl.close()
    await closing
  }

  let closed: Promise<void> | undefined
  return {
    handle,
    prepareProjectRemoval,
    accountChanged: async () => (await loaded)?.accountChanged(),
    retireDocument: pageLine.retireDocument,
    finishDocument: pageLine.finishDocument,
    // A second call gets the promise of the first. Both parts begin to stop at once, and one that
    // fails doesn't keep the other from being waited for.
    stop: () =>
      (closed ??= failuresOf([requests.stop(), closeDurable()]).then(failures =>
        throwFailures(failures, 'Agent 服务关闭未完成'),
      )),
  } satisfies Area & ProjectHolder
}

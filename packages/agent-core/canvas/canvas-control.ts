import type { ServerResponse } from 'node:http'
import {
  type CanvasCallMessage,
  type CanvasControlMessage,
  type CanvasFileView,
  type CanvasPageState,
  isCanvasPageState,
  toolWorkspaceStatePaths,
} from '#contracts/agent/canvas-messages'
import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { LOCAL_USER } from '#runtime-core/local-user'

/** Whose page a connection is. */
export type CanvasConnectionScope = {
  project: string
  /** The account session's `authRevision` when the page connected. */
  generation: number
  owner: string
  /** New for every attempt to connect. */
  connectionId?: string
  /** The same for all attempts of one load of the page. */
  viewId?: string
  /** The page document's epoch. */
  documentId?: string
}

export type CanvasCall = {
  name: string
  args: JsonRecord
  /** The conversation, and the canvas that it is bound to. */
  metadata?: { canvasId?: string | null; file?: string }
  signal: AbortSignal
  progress?: (progress: { publicSummary: string }) => unknown
  generation: number
}

/** `canvasId` is the canvas that the call ended on: the conversation follows it. */
export type CanvasCallAnswer = { result: unknown; canvasId?: string }

/** What the channel needs of the guarded files. */
type GuardedFiles = {
  addViews(provider: (project: string) => CanvasFileView[]): () => void
  files: { hooks: { referenceOwner?(): string | undefined } }
}

type Connection = {
  scope: Required<CanvasConnectionScope>
  response: ServerResponse
  heartbeat: NodeJS.Timeout
  state?: CanvasPageState
  revision: number
  /** Its page document is gone, and holds no files. */
  retired: boolean
}

type PendingCanvasCall = {
  key: string
  message: CanvasCallMessage
  generation: number
  sentOn?: Connection
  resolve(answer: CanvasCallAnswer): void
  reject(reason: unknown): void
}

/** What a dropped page may still be working on. */
type RetainedCanvasView = { scope: Connection['scope']; paths: string[]; calls: string[] }

export type AgentCanvasControl = ReturnType<typeof createAgentCanvasControl>

const HEARTBEAT_MS = 15_000
const MOST_ERROR_CHARACTERS = 8000

/**
 * The main process's end of the line to the open pages. A key names one account and project, and has one
 * connection at most; a call waits for it without a time limit.
 */
export function createAgentCanvasControl({ workspaceFiles }: { workspaceFiles?: GuardedFiles } = {}) {
  const connections = new Map<string, Connection>()
  const calls = new Map<string, PendingCanvasCall>()
  const retainedViews = new Map<string, RetainedCanvasView>()
  const retiredDocuments = new Set<string>()
  const removeViews = workspaceFiles?.addViews(project =>
    fileViews(project, workspaceFiles.files.hooks.referenceOwner?.() ?? LOCAL_USER),
  )

  const sentOn = (connection: Connection) => [...calls.values()].filter(call => call.sentOn === connection)
  const viewKey = (key: string, { scope }: Connection) => JSON.stringify([key, scope.viewId])

  function fileViews(project: string, owner: string): CanvasFileView[] {
    const isMeant = ({ scope }: { scope: CanvasConnectionScope }) =>
      scope.project === project && scope.owner === owner
    const connected = [...connections.values()].filter(
      connection => isMeant(connection) && !connection.retired,
    )
    return [
      ...connected.map(connection => ({
        paths: toolWorkspaceStatePaths(connection.state),
        uncertain: !connection.state?.ready,
        busy: Boolean(connection.state?.executingCalls.length || sentOn(connection).length),
      })),
      ...[...retainedViews.values()]
        .filter(isMeant)
        .map(({ paths }) => ({ paths, uncertain: true, busy: false })),
    ]
  }

  function connect(key: string, response: ServerResponse, scope: CanvasConnectionScope) {
    if (response.destroyed || response.writableEnded) return
    disconnect(key)
    response.writeHead(200, {
      'content-type': 'application/x-ndjson; charset=utf-8',
      'cache-control': 'no-store',
      'x-accel-buffering': 'no',
    })
    response.flushHeaders()
    const connectionId = scope.connectionId || crypto.randomUUID()
    const connection: Connection = {
      scope: {
        ...scope,
        connectionId,
        viewId: scope.viewId || connectionId,
        documentId: scope.documentId ?? '',
      },
      response,
      heartbeat: setInterval(() => send(connection, { type: 'heartbeat' }), HEARTBEAT_MS).unref(),
      revision: 0,
      retired: false,
    }
    connections.set(key, connection)
    response.once('close', () => connections.get(key) === connection && disconnect(key))
    for (const pending of calls.values()) if (pending.key === key) dispatch(pending)
  }

  function dispatch(pending: PendingCanvasCall) {
    const connection = connections.get(pending.key)
    if (!connection || pending.sentOn || connection.response.destroyed) return
    if (connection.scope.generation !== pending.generation) return
    pending.sentOn = connection
    send(connection, pending.message)
  }

  function updateState(
    key: string,
    { connectionId, viewId, revision, state }: JsonRecord,
    generation?: number,
  ) {
    const connection = connections.get(key)
    if (!connection || connection.retired || !isOfGeneration(connection, generation)) throw replaced()
    const { scope } = connection
    if (
      scope.connectionId !== connectionId ||
      scope.viewId !== viewId ||
      retiredDocuments.has(scope.documentId)
    )
      throw replaced()
    if (
      typeof revision !== 'number' ||
      !Number.isSafeInteger(revision) ||
      revision < 1 ||
      !isCanvasPageState(state)
    )
      throw failure('画布状态格式无效')
    if (revision <= connection.revision) return
    Object.assign(connection, { revision, state })
    const stillRuns = retainedViews
      .get(viewKey(key, connection))
      ?.calls.some(id => state.executingCalls.includes(id))
    if (state.ready && !stillRuns) retainedViews.delete(viewKey(key, connection))
  }

  async function call(key: string, { name, args, metadata, signal, progress, generation }: CanvasCall) {
    signal.throwIfAborted()
    const callId = crypto.randomUUID()
    const { promise, resolve, reject } = Promise.withResolvers<CanvasCallAnswer>()
    const canvasId = metadata?.canvasId ?? undefined
    const message: CanvasCallMessage = { type: 'call', callId, name, args, canvasId, file: metadata?.file }
    const pending: PendingCanvasCall = { key, message, generation, resolve, reject }

    // A call that the page has got keeps its files busy until the page says that it has ended.
    function abort() {
      if (pending.sentOn) send(pending.sentOn, { type: 'cancel', callId })
      else calls.delete(callId)
      reject(signal.reason ?? failure('画布操作已停止', 409))
    }

    calls.set(callId, pending)
    signal.addEventListener('abort', abort, { once: true })
    if (connections.get(key)?.scope.generation !== generation)
      // the call waits all the same when that can't be shown
      Promise.try(() => progress?.({ publicSummary: '等待所属项目的画布连接；打开该项目后继续。' })).catch(
        () => {},
      )
    dispatch(pending)
    return promise.finally(() => signal.removeEventListener('abort', abort))
  }

  function result(key: string, body: JsonRecord, generation?: number) {
    if (body.state !== undefined) updateState(key, body, generation)
    const pending = calls.get(String(body.callId))
    if (pending?.key !== key) throw failure('画布调用不存在或已结束', 404)
    const fromItsPage =
      pending.generation === generation && pending.sentOn?.scope.connectionId === body.connectionId
    if (generation !== undefined && !(pending.sentOn && fromItsPage)) throw replaced()
    calls.delete(pending.message.callId)
    if (body.error !== undefined && body.error !== null)
      return pending.reject(failure(String(body.error).slice(0, MOST_ERROR_CHARACTERS)))
    const canvasId = typeof body.canvasId === 'string' ? body.canvasId : undefined
    pending.resolve({ result: body.result ?? null, canvasId })
  }

  function disconnect(key: string, error: unknown = uncertainOutcome(), generation?: number) {
    const connection = connections.get(key)
    if (!connection || !isOfGeneration(connection, generation)) return
    if (!connection.retired) retainView(key, connection)
    connections.delete(key)
    clearInterval(connection.heartbeat)
    fail(sentOn(connection), error)
    connection.response.end()
  }

  function retainView(key: string, connection: Connection) {
    const { scope, state } = connection
    const earlier = retainedViews.get(viewKey(key, connection))
    const running = [...(state?.executingCalls ?? []), ...sentOn(connection).map(sent => sent.message.callId)]
    retainedViews.set(viewKey(key, connection), {
      scope,
      paths: [...new Set([...(earlier?.paths ?? []), ...toolWorkspaceStatePaths(state)])],
      calls: [...new Set([...(earlier?.calls ?? []), ...running])],
    })
  }

  function fail(failed: PendingCanvasCall[], error: unknown) {
    for (const pending of failed) {
      calls.delete(pending.message.callId)
      pending.reject(error)
    }
  }

  return {
    fileViews,
    connect,
    updateState,
    call,
    result,
    disconnect,

    /** A page document is being replaced: nothing that it says counts any more. */
    retireDocument(documentId: string) {
      if (documentId) retiredDocuments.add(documentId)
    },

    /** Its requests have ended, so it can no longer change a file. */
    finishDocument(documentId: string) {
      if (!documentId) return
      for (const [key, view] of retainedViews)
        if (view.scope.documentId === documentId) retainedViews.delete(key)
      for (const connection of connections.values())
        if (connection.scope.documentId === documentId) connection.retired = true
      retiredDocuments.delete(documentId)
    },

    close() {
      const closed = failure('应用执行器已关闭', 503)
      for (const key of [...connections.keys()]) disconnect(key, closed)
      fail([...calls.values()], closed)
    },

    /** Once no tool runs any more. */
    releaseFileViews() {
      retainedViews.clear()
      retiredDocuments.clear()
      removeViews?.()
    },
  }
}

function send({ response }: Connection, message: CanvasControlMessage) {
  if (!response.destroyed && !response.writableEnded) response.write(`${JSON.stringify(message)}\n`)
}

const isOfGeneration = ({ scope }: Connection, generation = scope.generation) =>
  generation === scope.generation
const replaced = () => failure('画布连接已更新，请重新连接', 409)
const uncertainOutcome = () => failure('画布连接已断开；已下发操作的结果待确认，请先读取画布状态', 409)

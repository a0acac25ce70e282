/*
 * Carries the agent's canvas calls to the open page of a key and brings the answers back. A call
 * goes straight to a connection of its account version or waits in a set that `connect` empties in
 * order. The page then speaks through `updateState` and `result`, which accept only the connection
 * that is current for the key. The page line holds the connections and their open calls; the only
 * state kept here is the set of waiting calls. A dropped page leaves the outcome of a sent call
 * uncertain, and the caller is told so.
 */
import type { ServerResponse } from 'node:http'
import type { PageConnection, PageIdentity, PageOutcome, Wire } from '#agent-core/page-line/page-connection'
import { createPageLine, PAGE_GONE, type PageLine } from '#agent-core/page-line/page-line'
import { isCanvasPageState } from '#contracts/agent/canvas-messages'
import { failure, messageOf } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { untilAborted } from '#contracts/until-aborted'

/** Whose page a connection is. */
export type CanvasConnectionScope = {
  project: string
  /** How often the account had changed when the page connected. */
  accountVersion: number
  owner: string
  connectionId?: string
  viewId?: string
  documentId?: string
}

export type CanvasCall = {
  name: string
  args: JsonRecord
  /** The conversation, and the canvas that it is bound to. */
  metadata?: { canvasId?: string | null; file?: string }
  signal: AbortSignal
  progress?: (progress: { publicSummary: string }) => unknown
  accountVersion: number
}

/** `canvasId` is the canvas that the call ended on: the conversation follows it. */
export type CanvasCallAnswer = { result: unknown; canvasId?: string }

/** A call that no page could take yet. */
type WaitingCall = {
  key: string
  accountVersion: number
  /**
   * Settles the same promise that `fail` rejects, so a waiting call ends the same way as one sent
   * at once.
   */
  send(connection: PageConnection): void
  fail(reason: unknown): void
}

export type AgentCanvasControl = ReturnType<typeof createAgentCanvasControl>

const MOST_ERROR_CHARACTERS = 8000

/**
 * One JSON object to a line. The last header asks a reverse proxy not to buffer the stream, which
 * would hold calls back.
 */
const LINES: Wire = {
  headers: {
    'content-type': 'application/x-ndjson; charset=utf-8',
    'cache-control': 'no-store',
    'x-accel-buffering': 'no',
  },
  write: message => `${JSON.stringify(message)}\n`,
  heartbeat: '{"type":"heartbeat"}\n',
  heartbeatMs: 15_000,
}

/**
 * The chat's agent at the line to the open pages. A key names one account and project, and has one connection at most;
 * a call waits for it without a time limit.
 */
export function createAgentCanvasControl(line: PageLine = createPageLine()) {
  const waiting = new Set<WaitingCall>()
  const pageOf = (key: string) => line.all().find(({ page }) => page.key === key)

  function connect(key: string, response: ServerResponse, scope: CanvasConnectionScope) {
    // Checked before `disconnect`, so a response that is already over doesn't cost the key its
    // present page.
    if (response.destroyed || response.writableEnded) return
    // `pageOf` takes the first match, so the old connection has to go before the new one is
    // registered.
    disconnect(key)
    // Without a `viewId` the connection's own id serves, so such a page counts as a new view each
    // time it connects without ids.
    const { documentId = '', connectionId = crypto.randomUUID(), viewId = connectionId } = scope
    const page: PageIdentity = { ...scope, key, connectionId, viewId, documentId }
    const connection = line.connect(page, response, LINES)
    // A set iterates in insertion order and allows deletion meanwhile, so calls go out in the
    // order they were made. Those for another account version stay.
    for (const call of waiting)
      if (call.key === key && call.accountVersion === page.accountVersion) {
        waiting.delete(call)
        call.send(connection)
      }
  }

  /** The connection on which a page speaks, unless another has taken its place. */
  function speaker(key: string, { connectionId, viewId }: JsonRecord, accountVersion?: number) {
    const connection = pageOf(key)
    const isCurrent =
      connection &&
      connection.page.connectionId === connectionId &&
      connection.page.viewId === viewId &&
      !line.isRetired(connection) &&
      isOfAccount(connection, accountVersion)
    if (isCurrent) return connection
    throw failure('画布连接已更新，请重新连接', 409)
  }

  function updateState(key: string, body: JsonRecord, accountVersion?: number) {
    const { revision, state } = body
    const connection = speaker(key, body, accountVersion)
    // The speaker is looked up first: an outdated page gets the 409 even when its state is
    // malformed. Revisions are whole numbers from 1.
    if (!Number.isSafeInteger(revision) || Number(revision) < 1 || !isCanvasPageState(state))
      throw failure('画布状态格式无效')
    line.report(connection, Number(revision), state)
  }

  async function call(key: string, { name, args, metadata, signal, progress, accountVersion }: CanvasCall) {
    signal.throwIfAborted()
    const answer = Promise.withResolvers<PageOutcome>()
    const asked = { name, args, canvasId: metadata?.canvasId ?? undefined, file: metadata?.file }
    // Resolving with the page's answer, itself a promise, passes on its rejection too.
    const send = (connection: PageConnection) => answer.resolve(connection.call(asked, signal).answer)
    const waitingCall: WaitingCall = { key, accountVersion, send, fail: answer.reject }

    const connection = pageOf(key)
    // A page of another account version isn't used; the call waits as if there were none.
    if (connection?.page.accountVersion === accountVersion) send(connection)
    else {
      waiting.add(waitingCall)
      // the call waits all the same when that can't be shown
      Promise.try(() => progress?.({ publicSummary: '等待所属项目的画布连接；打开该项目后继续。' })).catch(
        () => {},
      )
    }
    // An abort ends the wait at once, and `finally` takes the call out of the set, so a page that
    // connects later doesn't receive it. When the page is gone, the operation may have run
    // already, so the reason is replaced by one that says so.
    const outcome = await untilAborted(answer.promise, signal)
      .catch(reason => {
        throw messageOf(reason) === PAGE_GONE ? uncertainOutcome() : reason
      })
      .finally(() => waiting.delete(waitingCall))
    if (isError(outcome)) throw failure(String(outcome.error).slice(0, MOST_ERROR_CHARACTERS))
    const canvasId = typeof outcome.canvasId === 'string' ? outcome.canvasId : undefined
    return { result: outcome.result ?? null, canvasId } satisfies CanvasCallAnswer
  }

  function result(key: string, body: JsonRecord, accountVersion?: number) {
    // A state sent along is applied before the answer; if it is refused, the call stays open.
    if (body.state !== undefined) updateState(key, body, accountVersion)
    const callId = String(body.callId)
    // The call is looked up before the speaker: an id that the current page doesn't have gives
    // 404, whoever asks.
    if (!pageOf(key)?.has(callId)) throw failure('画布调用不存在或已结束', 404)
    speaker(key, body, accountVersion).finish(callId, body)
  }

  // With a version given, only a page of that version is dropped: a late request for version 1
  // leaves the page of version 2 connected. Without one, whichever page is there goes.
  function disconnect(key: string, accountVersion?: number) {
    const connection = pageOf(key)
    if (connection && isOfAccount(connection, accountVersion)) line.drop(connection)
  }

  return {
    connect,
    updateState,
    call,
    result,
    disconnect,

    close() {
      const closed = failure('应用执行器已关闭', 503)
      for (const connection of line.all()) line.drop(connection, closed)
      // Waiting calls belong to no connection, so dropping the pages doesn't reach them.
      for (const call of waiting) call.fail(closed)
    },
  }
}

/**
 * Null counts as no error, so an answer with `error: null` succeeds.
 */
const isError = ({ error }: PageOutcome) => error !== undefined && error !== null
/**
 * A version left out defaults to the page's own, which makes the check pass.
 */
const isOfAccount = ({ page }: PageConnection, accountVersion = page.accountVersion) =>
  accountVersion === page.accountVersion
const uncertainOutcome = () => failure('画布连接已断开；已下发操作的结果待确认，请先读取画布状态', 409)

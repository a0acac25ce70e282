import { watchThrottled } from '@vueuse/core'
import { nextTick, onScopeDispose, reactive } from 'vue'
import type {
  CanvasCallMessage,
  CanvasControlMessage,
  CanvasPageState,
} from '#contracts/agent/canvas-messages'
import { addressOf } from '#contracts/api/address'
import { pageLineApi } from '#contracts/api/agent'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { McpCallMessage } from '#contracts/mcp/control-messages'
import { pause } from '#contracts/pause'
import { untilAborted } from '#contracts/until-aborted'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import {
  runOutsideCall,
  type WorkspaceProjectControl,
} from '#renderer/canvas/app/agent/outside/outside-calls'
import { besideTypist } from '#renderer/keys'
import { mcpConnectionRevision } from '#renderer/page'
import { fetchStream, readJsonLines, withStreamSlot } from '#renderer/requests'
import { getWorkspaceScope, workspaceStorageKey } from '#renderer/scope'
import { getActiveCanvasHandle } from './active-canvas-handle.ts'
import { type CallOutcome, createConversationCalls } from './conversation-calls.ts'
import { flushSettledReports, reportSettled } from './settled-reports.ts'
import { createReports } from './state-reports.ts'

const RECONNECT_MS = 1500
/** Typing changes the canvas with every letter. The result of a call carries the state without this delay. */
const REPORT_MS = 100
/** How long a project that closes waits for what agents are doing in it. */
const LEAVE_MS = 3000
/** A document waits for its hold; but one that a broken line kept closed would be worse than one without. */
const HOLD_MS = 10_000
/** The owner of the files while nobody is signed in. */
const THIS_DEVICE = 'user:local'

/** By this the main process knows the page again when it comes back, also in another project. */
const viewId = crypto.randomUUID()
/** By directory. A line that takes another's place still tells of the calls which that one left running. */
const executingByProject = new Map<string, Set<string>>()

type Connection = { reports: ReturnType<typeof createReports>; ended: AbortController }
type RunningCall = { own: AbortController; done: Promise<unknown> }

/**
 * The page's end of the line on which the chat's agent and outside agents have it do things, for as long as the calling
 * component lives. `holdFiles` resolves once no agent can write over what is open by now.
 */
export function usePageLine(projects: WorkspaceProjectControl | undefined, filesChanged: () => void) {
  if (!window.quorDesktop) return { holdFiles: async () => {} }
  const scope = getWorkspaceScope()
  const directory = workspaceStorageKey(scope.owner, scope.project)
  const executing = executingByProject.get(directory) ?? reactive(new Set<string>())
  executingByProject.set(directory, executing)
  const calls = new Map<string, RunningCall>()
  const conversations = new Map<string | undefined, ReturnType<typeof createConversationCalls>>()
  const stopped = new AbortController()
  let connection: Connection | undefined
  let hasLeft = false
  onScopeDispose(leave)

  function state(): CanvasPageState {
    const executingCalls = [...executing]
    const shown = getActiveCanvasHandle()?.getState()
    if (hasLeft || shown?.directory !== directory)
      return { ready: false, hasLeft, canvasId: null, executingCalls }
    return { ...shown, ready: true, executingCalls }
  }

  /** Everything is saved by now. The main process is told so, or it would keep the project's files from agents. */
  async function leave() {
    for (const { own } of calls.values()) own.abort(failure('工作区已关闭', 409))
    const ended = Promise.all([...calls.values()].map(({ done }) => done))
    await Promise.race([ended, pause(LEAVE_MS)])
    hasLeft = true
    await connection?.reports.state().catch(() => {}) // a line that is down is given up soon
    stopped.abort()
  }

  function conversationOf(file?: string) {
    const conversation = conversations.get(file) ?? createConversationCalls(scope)
    conversations.set(file, conversation)
    return conversation
  }

  async function answer(
    call: CanvasCallMessage | McpCallMessage,
    own: AbortSignal,
    { reports, ended }: Connection,
  ) {
    const { callId } = call
    const signal = AbortSignal.any([own, ended.signal])
    /** Says whether the main process has got it. */
    async function deliver(outcome: CallOutcome) {
      executing.delete(callId)
      try {
        await reports.result(callId, outcome)
        return true
      } catch (error) {
        reportSettled({ owner: scope.owner, projectId: scope.project, viewId, callId })
        ended.abort(error) // so the agent hears that the outcome is uncertain
        return false
      }
    }
    executing.add(callId)
    if ('outside' in call)
      return besideTypist(() => runOutsideCall(call, { scope, signal, projects, deliver }))
    const { inTurn, run } = conversationOf(call.file)
    return inTurn(async () => deliver(await besideTypist(() => run(call, signal))))
  }

  function hear(message: CanvasControlMessage, to: Connection) {
    if (message.type === 'files') filesChanged()
    if (message.type === 'cancel') calls.get(message.callId)?.own.abort(failure('画布操作已停止', 409))
    if (message.type !== 'call' || calls.has(message.callId)) return
    const own = new AbortController()
    const done = answer(message, own.signal, to).finally(() => calls.delete(message.callId))
    calls.set(message.callId, { own, done })
  }

  async function listen(ended: AbortController) {
    const { signal } = ended
    const ids = { connectionId: crypto.randomUUID(), viewId }
    const address = addressOf(pageLineApi.listen, { ...ids, project: scope.project })
    const reply = await fetchStream(address, { headers: workspaceRequestHeaders(), signal })
    // this device has no agent, and signing in builds the project anew
    if (reply.status === 401 && scope.owner === THIS_DEVICE) return stopped.abort()
    if (!reply.ok || !reply.body) throw failure(msg`画布连接失败（${reply.status}）`, reply.status)

    const reports = createReports({ project: scope.project, ids, state, signal })
    connection = { reports, ended }
    const stopWatching = watchThrottled(
      () => [getActiveCanvasHandle()?.stateRevision(), ...executing].join(),
      () => reports.state().catch(error => ended.abort(error)),
      { throttle: REPORT_MS },
    )
    try {
      await reports.state()
      mcpConnectionRevision.value++
      for await (const message of readJsonLines<CanvasControlMessage>(reply.body, signal))
        hear(message, connection)
    } finally {
      stopWatching()
      mcpConnectionRevision.value++
    }
  }

  async function holdFiles() {
    await nextTick() // whoever asks is about to enter the file among the open ones
    const end = AbortSignal.any([stopped.signal, AbortSignal.timeout(HOLD_MS)])
    await untilAborted(tellState(end), end).catch(() => {})
  }

  async function tellState(end: AbortSignal) {
    for (; !end.aborted; await pause(50)) {
      const isTold = await connection?.reports.state().then(
        () => true,
        () => false, // the next connection tells
      )
      if (isTold) return
    }
  }

  async function stayConnected() {
    for (; !stopped.signal.aborted; await pause(RECONNECT_MS)) {
      void flushSettledReports()
      const ended = new AbortController()
      stopped.signal.addEventListener('abort', () => ended.abort(), { signal: ended.signal })
      await withStreamSlot(() => listen(ended), ended.signal, 'listening').catch(error => {
        if (!ended.signal.aborted) console.warn('Agent 画布连接正在恢复', error)
      })
      ended.abort()
    }
  }
  void stayConnected()
  return { holdFiles }
}

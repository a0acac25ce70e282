import { promiseTimeout, watchThrottled } from '@vueuse/core'
import { onScopeDispose, reactive } from 'vue'
import type {
  CanvasCallMessage,
  CanvasControlMessage,
  CanvasPageState,
} from '#contracts/agent/canvas-messages'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { fetchStream, readJsonLines, withStreamSlot } from '#renderer/requests'
import { assertWorkspaceScope, getWorkspaceScope, workspaceStorageKey } from '#renderer/scope'
import { getActiveCanvasHandle } from './active-canvas-handle.ts'
import { createConversationCalls } from './conversation-calls.ts'
import { enterStateLine, tellOtherLines } from './state-lines.ts'
import { createReports } from './state-reports.ts'

const RECONNECT_MS = 1500
/** Typing changes the canvas with every letter. The result of a call carries the state without this delay. */
const REPORT_MS = 100
/** The owner of the files while nobody is signed in. */
const THIS_DEVICE = 'user:local'

/** By this the main process knows the page again when it comes back. */
const viewId = crypto.randomUUID()
/** By directory. A channel that takes another's place still tells of the calls which that one left running. */
const executingByProject = new Map<string, Set<string>>()

type Connection = { reports: ReturnType<typeof createReports>; ended: AbortController }

/** The page's end of the line to the chat's agent, for as long as the calling component lives. */
export function useAgentCanvasChannel() {
  if (!window.quorDesktop) return
  const scope = getWorkspaceScope()
  const directory = workspaceStorageKey(scope.owner, scope.project)
  const executing = executingByProject.get(directory) ?? reactive(new Set<string>())
  executingByProject.set(directory, executing)
  const calls = new Map<string, AbortController>()
  const conversations = new Map<string | undefined, ReturnType<typeof createConversationCalls>>()
  const stopped = new AbortController()
  onScopeDispose(() => stopped.abort())

  function state(): CanvasPageState {
    const executingCalls = [...executing]
    const shown = getActiveCanvasHandle()?.getState()
    if (shown?.directory !== directory) return { ready: false, canvasId: null, executingCalls }
    const { canvasId, document, retainedPaths } = shown
    return { ready: true, canvasId, document, retainedPaths, executingCalls }
  }

  async function answer(call: CanvasCallMessage, { reports, ended }: Connection) {
    const { callId, file } = call
    const own = new AbortController()
    const conversation = conversations.get(file) ?? createConversationCalls(scope)
    conversations.set(file, conversation)
    calls.set(callId, own)
    try {
      await conversation.inTurn(async () => {
        executing.add(callId)
        const outcome = await conversation.run(call, AbortSignal.any([own.signal, ended.signal]))
        executing.delete(callId)
        await tellOtherLines(reports.state)
        if (!ended.signal.aborted) await reports.result(callId, outcome)
      })
    } catch (error) {
      ended.abort(error) // so the agent hears that the outcome is uncertain
    } finally {
      calls.delete(callId)
    }
  }

  async function listen(ended: AbortController) {
    const { signal } = ended
    const ids = { connectionId: crypto.randomUUID(), viewId }
    assertWorkspaceScope(scope)
    const address = `/api/agent/control/events?${new URLSearchParams(ids)}`
    const reply = await fetchStream(address, { headers: workspaceRequestHeaders(), signal })
    // this device has no agent, and signing in builds the project anew
    if (reply.status === 401 && scope.owner === THIS_DEVICE) return stopped.abort()
    if (!reply.ok || !reply.body) throw failure(msg`画布连接失败（${reply.status}）`, reply.status)

    const reports = createReports({ scope, ids, state, signal })
    const stopWatching = watchThrottled(
      () => [getActiveCanvasHandle()?.stateRevision(), ...executing].join(),
      () => reports.state().catch(error => ended.abort(error)),
      { throttle: REPORT_MS, leading: false },
    )
    enterStateLine(reports.state, signal)
    try {
      await reports.state()
      for await (const line of readJsonLines<CanvasControlMessage>(reply.body, ended.signal)) {
        if (line.type === 'cancel') calls.get(line.callId)?.abort(failure('画布操作已停止', 409))
        else if (line.type === 'call' && !calls.has(line.callId)) void answer(line, { reports, ended })
      }
    } finally {
      stopWatching()
    }
  }

  async function stayConnected() {
    for (; !stopped.signal.aborted; await promiseTimeout(RECONNECT_MS)) {
      const ended = new AbortController()
      stopped.signal.addEventListener('abort', () => ended.abort(), { signal: ended.signal })
      await withStreamSlot(() => listen(ended), ended.signal, 'listening').catch(error => {
        if (!ended.signal.aborted) console.warn('Agent 画布连接正在恢复', error)
      })
      ended.abort()
    }
  }
  void stayConnected()
}

import { promiseTimeout, useEventListener, watchThrottled } from '@vueuse/core'
import { createParser } from 'eventsource-parser'
import { onScopeDispose, reactive, watch } from 'vue'
import { isCanvasStop } from '#contracts/agent/canvas-control'
import { failure, statusOf } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { McpCallMessage, McpControlMessage, McpPageState } from '#contracts/mcp/control-messages'
import { MCP_SETTINGS_CHANGED, parseMcpStatus } from '#contracts/mcp/mcp-status'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { mcpSettings, updateMcpSettings } from '#renderer/app-settings'
import { getActiveCanvasHandle } from '#renderer/canvas/app/agent/control/active-canvas-handle'
import { enterStateLine, tellOtherLines } from '#renderer/canvas/app/agent/control/state-lines'
import { mcpConnectionRevision } from '#renderer/page'
import { fetchStream, withStreamSlot } from '#renderer/requests'
import { assertWorkspaceScope, getWorkspaceScope } from '#renderer/scope'
import { runOutsideCall, type OutsideOutcome, type WorkspaceProjectControl } from './outside-calls.ts'
import { flushSettledReports, reportSettled } from './settled-reports.ts'

const RECONNECT_MS = 3000
/** Typing changes the canvas with every letter. The result of a call carries the state without this delay. */
const REPORT_MS = 100

/** By this the main process knows the page again, also in another project. */
const viewId = crypto.randomUUID()

/** The page's end of the line to outside agents, while they are let in and the calling component lives. */
export function useMcpControlConnection(projects?: WorkspaceProjectControl) {
  if (!window.quorDesktop) return
  const scope = getWorkspaceScope()
  const executing = reactive(new Set<string>())
  const disposed = new AbortController()
  onScopeDispose(() => disposed.abort())

  const state = (): McpPageState => ({
    ...getActiveCanvasHandle()?.getState(),
    executingCalls: [...executing],
  })

  function setEnabled(enabled: boolean) {
    if (enabled !== mcpSettings.value.enabled) void updateMcpSettings({ enabled })
  }

  async function refreshEnabled() {
    const before = mcpSettings.value.enabled
    const reply = await fetch('/api/imagine/mcp', { signal: disposed.signal })
    if (!reply.ok && reply.status !== 401) return
    const status = reply.ok ? parseMcpStatus(await reply.json()) : { enabled: false }
    if (!status) throw failure('MCP 状态响应无效', 502)
    assertWorkspaceScope(scope)
    if (mcpSettings.value.enabled === before) setEnabled(status.enabled)
  }

  async function ask(path: string, init: RequestInit, send: typeof fetchStream = fetch) {
    assertWorkspaceScope(scope)
    const headers = { ...workspaceRequestHeaders(), 'content-type': 'application/json' }
    const reply = await send(`/api/mcp/control/${path}`, { ...init, headers })
    if (reply.status === 401 || reply.status === 403) await refreshEnabled()
    return reply
  }

  /** One stream, and all that is posted in its name. */
  async function listen(ended: AbortController) {
    const { signal } = ended
    const connectionId = crypto.randomUUID()
    const calls = new Map<string, AbortController>()
    let revision = 0
    let reported = ''

    async function post(kind: 'state' | 'result', members?: object) {
      const now = state()
      const text = JSON.stringify(now)
      if (!members && text === reported) return
      reported = text
      const body = JSON.stringify({ connectionId, revision: ++revision, ...members, state: now })
      const reply = await ask(kind, { method: 'POST', body, signal })
      if (!reply.ok) throw failure(msg`MCP ${kind} 请求失败（${reply.status}）`, reply.status)
      if ((await reply.json())?.ok !== true) throw failure(msg`MCP ${kind} 响应无效`, 502)
    }

    const tellState = () => post('state')

    async function answer(call: McpCallMessage) {
      const { callId } = call
      const own = new AbortController()
      calls.set(callId, own)
      if (!isCanvasStop(call)) executing.add(callId)
      async function deliver(outcome: OutsideOutcome) {
        executing.delete(callId)
        await tellOtherLines(tellState)
        try {
          await post('result', { callId, ...outcome })
          return true
        } catch (error) {
          reportSettled({ owner: scope.owner, projectId: scope.project, viewId, callId })
          // a stop that was cancelled is forgotten over there
          if (!own.signal.aborted || statusOf(error) !== 404) ended.abort(error)
          return false
        }
      }
      await runOutsideCall(call, { scope, signal: AbortSignal.any([own.signal, signal]), projects, deliver })
      calls.delete(callId)
    }

    const address = `events?${new URLSearchParams({ connectionId, viewId })}`
    const reply = await ask(address, { signal }, fetchStream)
    if (!reply.ok || !reply.body) throw failure(msg`MCP 连接失败（${reply.status}）`, reply.status)
    const events = createParser({
      onEvent({ data }) {
        const message = JSON.parse(data) as McpControlMessage
        if (message.type === 'call') void answer(message)
        if (message.type === 'cancel') calls.get(message.callId)?.abort(failure('MCP 调用已取消', 499))
      },
    })
    const stopWatching = watchThrottled(
      () => [getActiveCanvasHandle()?.stateRevision(), ...executing].join(),
      () => tellState().catch(error => ended.abort(error)),
      { throttle: REPORT_MS, leading: false },
    )
    signal.addEventListener('abort', stopWatching)

    enterStateLine(tellState, signal)
    await tellState()
    mcpConnectionRevision.value++
    signal.addEventListener('abort', () => mcpConnectionRevision.value++)
    await reply.body.pipeThrough(new TextDecoderStream()).pipeTo(new WritableStream({ write: events.feed }))
  }

  async function stayConnected(stopped: AbortSignal) {
    for (; !stopped.aborted; await promiseTimeout(RECONNECT_MS)) {
      void flushSettledReports()
      const ended = new AbortController()
      const end = () => ended.abort(failure('MCP 连接已关闭', 409))
      stopped.addEventListener('abort', end, { signal: ended.signal })
      await withStreamSlot(() => listen(ended), ended.signal, 'listening').catch(error => {
        if (!ended.signal.aborted) console.warn('MCP 控制连接已中断', error)
      })
      end()
    }
  }

  watch(
    () => mcpSettings.value.enabled,
    (enabled, _, onCleanup) => {
      const stopped = new AbortController()
      onCleanup(() => stopped.abort())
      if (enabled) void stayConnected(stopped.signal)
    },
    { immediate: true },
  )
  useEventListener(window, MCP_SETTINGS_CHANGED, ({ detail }: CustomEvent<{ enabled?: unknown }>) => {
    if (typeof detail?.enabled === 'boolean') setEnabled(detail.enabled)
  })
  void flushSettledReports()
  refreshEnabled().catch(() => {}) // what was stored counts until a request is refused
}

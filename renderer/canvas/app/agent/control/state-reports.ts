import type { CanvasPageState } from '#contracts/agent/canvas-messages'
import { pageLineApi } from '#contracts/api/agent'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import type { CallOutcome } from './conversation-calls.ts'

export type ReportOptions = {
  /** Named in the address: the page may show another by then. */
  project: string
  ids: { connectionId: string; viewId: string }
  state: () => CanvasPageState
  signal: AbortSignal
}

/** What one connection posts to the main process. A state names every node's folder, so only a new one is sent. */
export function createReports({ project, ids, state, signal }: ReportOptions) {
  let revision = 0
  /** The last state that was sent, once it has arrived. */
  let known = ''

  async function post(route: 'state' | 'result', members?: object) {
    const now = state()
    const text = JSON.stringify(now)
    const isNew = text !== known
    if (!isNew && !members) return
    if (isNew) known = ''
    const own = ++revision
    const reply = await fetch(`${pageLineApi[route].path}?${new URLSearchParams({ project })}`, {
      method: 'POST',
      headers: { ...workspaceRequestHeaders(), 'content-type': 'application/json' },
      body: JSON.stringify({ ...members, ...ids, revision: own, ...(isNew && { state: now }) }),
      signal,
    })
    await reply.arrayBuffer()
    if (reply.ok && own === revision) known = text
    return reply.ok ? undefined : reply.status
  }

  return {
    async state() {
      const refused = await post('state')
      if (refused) throw failure(msg`画布状态同步失败（${refused}）`, refused)
    },
    async result(callId: string, outcome: CallOutcome) {
      const refused = await post('result', { callId, ...outcome })
      // a call that the main process has forgotten needs no answer
      if (refused && refused !== 404) throw failure(msg`画布回执失败（${refused}）`, refused)
    },
  }
}

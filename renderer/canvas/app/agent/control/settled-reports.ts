import type { McpSettledReport } from '#contracts/mcp/control-messages'
import { workspaceRequestHeaders } from '#contracts/workspace/workspace-request'
import { getWorkspaceScope, workspaceOwnerHeaders } from '#renderer/scope'

/** They outlive the canvas that made them: until it has one, the main process keeps the project busy. */
const pending = new Set<McpSettledReport>()
let isFlushing = false

export function reportSettled(report: McpSettledReport) {
  pending.add(report)
  void flushSettledReports()
}

export async function flushSettledReports() {
  if (isFlushing) return
  isFlushing = true
  for (const report of pending) {
    if (report.owner !== getWorkspaceScope().owner) continue
    const reply = await fetch('/api/mcp/control/settled', {
      method: 'POST',
      headers: { ...workspaceOwnerHeaders(report.owner), ...workspaceRequestHeaders() },
      body: JSON.stringify(report),
      signal: AbortSignal.timeout(10_000),
    }).catch(() => undefined) // the next connection tries again
    if (reply?.ok || reply?.status === 404) pending.delete(report)
  }
  isFlushing = false
}

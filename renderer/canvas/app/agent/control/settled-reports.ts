import { mcpPagesApi } from '#contracts/api/mcp'
import type { McpSettledReport } from '#contracts/mcp/control-messages'
import { ask } from '#renderer/requests'
import { getWorkspaceScope } from '#renderer/scope'

/** Reports of ended calls outlive their canvas: until the main process has one, it keeps the project busy. */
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
    const options = { anyAccount: true, signal: AbortSignal.timeout(10_000) }
    const arrived = await ask(mcpPagesApi.settled, report, options).then(
      () => true,
      error => error.status === 404, // else the next connection tries again
    )
    if (arrived) pending.delete(report)
  }
  isFlushing = false
}

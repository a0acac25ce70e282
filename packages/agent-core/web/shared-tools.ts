import type { AgentToolDefinition, ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { WEB_TOOLS } from './web-tool-table.ts'
import { createWebTools, type WebTools } from './web-tools.ts'

export type SharedToolsOptions = {
  userId?: string
  /** The web client of all calls; else the one of each call's user; else a new one over `fetchImpl`. */
  webTools?: WebTools
  webToolsForUser?: (userId: string) => WebTools
  fetchImpl?: typeof fetch
}

/** The web tools as the chat's agent and outside agents both get them. */
export function createSharedTools({
  userId = '',
  webTools,
  webToolsForUser,
  fetchImpl,
}: SharedToolsOptions = {}): ExecutableAgentTool[] {
  const common = webTools ?? (webToolsForUser ? undefined : createWebTools({ fetchImpl }))
  return WEB_TOOLS.map(({ run, ...tool }) => ({
    ...tool,
    execute: (args = {}, context = {}) =>
      run({ web: common ?? webToolsForUser!(context.userId ?? userId), signal: context.signal }, args),
  }))
}

/** The same for catalogues that only advertise. */
export const sharedToolMetadata: AgentToolDefinition[] = WEB_TOOLS.map(({ run: _run, ...tool }) => tool)

import type { ExecutableAgentTool } from '#contracts/agent/tool-definition'
import { WEB_TOOLS } from './web-tool-table.ts'
import type { WebTools } from './web-tools.ts'

/** The web tools as the chat's agent and outside agents both get them. */
export const createSharedTools = (web: WebTools): ExecutableAgentTool[] =>
  WEB_TOOLS.map(({ run, ...tool }) => ({
    ...tool,
    execute: (args = {}, { signal } = {}) => run({ web, signal }, args),
  }))

import type { McpSettledReport } from '#contracts/mcp/control-messages'
import type { McpStatus } from '#contracts/mcp/mcp-status'
import { get, post, put } from './endpoint.ts'

const ACCESS = '/api/imagine/mcp'

/** Whether outside agents may use the signed-in account. A new token shuts out who had the old one. */
export const mcpAccessApi = {
  read: get(ACCESS).gives<McpStatus>(),
  renewToken: post(ACCESS).gives<McpStatus>(),
  setEnabled: put(ACCESS).takes<{ enabled: boolean }>().gives<McpStatus>(),
}

/** What pages and outside agents have to do with each other. */
export const mcpPagesApi = {
  /** The pages of the project that agents can reach. */
  status: get('/api/mcp/status').gives<{ enabled: boolean; connections: { id: string }[] }>(),
  settled: post('/api/mcp/control/settled').takes<McpSettledReport>().gives(),
}

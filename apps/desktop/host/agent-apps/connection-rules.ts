import { failure } from '#contracts/errors'
import type { McpConnection } from '#contracts/mcp/server-entry'

/** What the page hands over goes into other programs' files: only this machine's endpoint and a token's form pass. */
export function validateMcpConnection({ endpoint, token, launcher }: McpConnection) {
  const isLoopback = /^https?:\/\/(127\.0\.0\.1|localhost|\[::1\]):\d+\/mcp$/.test(endpoint)
  if (!isLoopback || (launcher && !/^(\/|[a-z]:\\)/i.test(launcher.command)))
    throw failure('MCP 服务地址无效')
  if (!isMcpToken(token)) throw failure('MCP 访问令牌无效')
}

export const isMcpToken = (token: string) => /^[\da-f]{64}$/i.test(token)

import { isRecord } from '#contracts/json'

/** Whether outside agents may use the signed-in account. The token comes only while they may. */
export type McpStatus = { ok: true; enabled: boolean; hasToken: boolean; desktop?: boolean; token?: string }

/** A window event; its detail holds `enabled`. */
export const MCP_SETTINGS_CHANGED = 'quor-mcp-settings-changed'

export function parseMcpStatus(value: unknown): McpStatus | null {
  if (!isRecord(value)) return null
  const { ok, enabled, hasToken, desktop = false, token = '' } = value
  const isTyped = ok === true && [enabled, hasToken, desktop].every(flag => typeof flag === 'boolean')
  if (!isTyped || typeof token !== 'string' || /\s/.test(token)) return null
  const contradicts = (!hasToken && (enabled || token)) || (desktop && enabled && !token)
  return contradicts ? null : (value as McpStatus)
}

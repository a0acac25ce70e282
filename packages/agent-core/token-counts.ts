import type { TokenCounts } from '#contracts/agent/conversation-view'

export const NO_TOKENS: TokenCounts = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 }

export function addTokens(sum: TokenCounts, more: Partial<TokenCounts> = {}): TokenCounts {
  const input = sum.input + (more.input ?? 0)
  const output = sum.output + (more.output ?? 0)
  const cacheRead = sum.cacheRead + (more.cacheRead ?? 0)
  const cacheWrite = sum.cacheWrite + (more.cacheWrite ?? 0)
  return { input, output, cacheRead, cacheWrite, total: input + output + cacheRead + cacheWrite }
}

/** The usage of a reply that is only told to a model, and cost nothing now. */
export const noUsage = () => ({
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  totalTokens: 0,
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
})

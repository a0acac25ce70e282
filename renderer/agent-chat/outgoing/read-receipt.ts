import type { InputMode } from '#contracts/agent/conversation-view'
import type { JsonRecord } from '#contracts/json'
import type { Settlement } from './input-ledger.ts'

/** What a receipt says of an input; nothing for one that can't be trusted. */
export function readReceipt({
  status,
  mode,
}: JsonRecord): { news: Settlement; mode?: InputMode } | undefined {
  if (status === 'applied') return { news: 'applied' }
  if (status === 'unanswered') return { news: 'cancelled' }
  if (status === 'queued' && (mode === 'steer' || mode === 'followUp')) return { news: 'queued', mode }
}

export const isServerNumber = (given: unknown): given is number =>
  Number.isSafeInteger(given) && Number(given) > 0

import { watch } from 'vue'
import { listOf, recordOf } from '#contracts/json'
import { msg } from '#renderer/i18n'
import { requestJson } from '#renderer/requests'
import { useReading } from '#renderer/studio/page/use-reading'
import type { Session } from '#renderer/studio/session/use-session'
import type { LedgerRow } from './ledger-entry.ts'

type Summary = {
  spent?: number
  gained?: number
  /** Held back for generations that are running. */
  reserved?: number
  dailyUsage?: { createdAt: string; spent: number }[]
}

/** This month's changes of the account's credits, read again whenever the balance changes. */
export function useLedger(session: Session) {
  const ledger = useReading(async signal => {
    const { items, summary } = await requestJson(`/api/imagine/ledger?${new URLSearchParams(thisMonth())}`, {
      signal,
      failed: () => msg`额度流水读取失败`,
    })
    return {
      items: listOf(items) as LedgerRow[],
      summary: recordOf(summary) as Summary,
    }
  })
  watch(
    () => session.signedIn && session.user?.points,
    () => session.signedIn && ledger.load(),
    { immediate: true },
  )
  return ledger
}

/** From the month's first midnight to the next month's, by the reader's clock. */
export function thisMonth(now = new Date()) {
  const first = (month: number) => new Date(now.getFullYear(), month, 1).toISOString()
  return { from: first(now.getMonth()), to: first(now.getMonth() + 1) }
}

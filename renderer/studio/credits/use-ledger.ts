import { watch } from 'vue'
import { cloudAccountApi } from '#contracts/api/account'
import { msg } from '#contracts/i18n/message'
import { ask } from '#renderer/requests'
import { useReading } from '#renderer/studio/page/use-reading'
import type { Session } from '#renderer/studio/session/use-session'

/** This month's changes of the account's credits, read again whenever the balance changes. */
export function useLedger(session: Session) {
  const ledger = useReading(async signal => {
    const failed = () => msg`额度流水读取失败`
    const { items = [], summary = {} } = await ask(cloudAccountApi.ledger, thisMonth(), { signal, failed })
    return { items, summary }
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

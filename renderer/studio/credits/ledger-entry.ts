import type { LedgerRow } from '#contracts/api/account'
import { translateUi } from '#renderer/i18n'

export type CreditKind = 'recharge' | 'grant' | 'spend' | 'refund' | 'adjustment' | 'other'

/** A change as readers see it. Texts are keys. */
export type LedgerEntry = {
  kind: CreditKind
  text: string
  delta?: number
  order: string
  orderLabel: '订单号' | '记录编号' | ''
}

/** In the order of the filter. */
export const creditKinds: Record<CreditKind, string> = {
  recharge: '充值',
  spend: '消耗',
  refund: '退回',
  grant: '赠送',
  adjustment: '调整',
  other: '其他',
}

const TOP_UP = /^充值到账(?:\s+(\S+))?$/

const kinds: [CreditKind, (reason: string, delta: number) => boolean][] = [
  ['grant', reason => /注册初始额度$|^初始额度$|赠送/.test(reason)],
  ['refund', reason => /退还|退回|退款/.test(reason)],
  [
    'adjustment',
    reason => reason !== '文本模型实际用量补扣' && /人工|管理员|手动|调整|补发|补扣|修正/.test(reason),
  ],
  ['spend', (reason, delta) => delta < 0 && /生成|文本|对话|agent/i.test(reason)],
]

export function readLedgerRow({ reason = '', delta, paymentOrderId = '' }: LedgerRow): LedgerEntry {
  const words = reason.trim()
  const amount = delta == null || delta === '' ? NaN : Number(delta)
  const entry = { delta: Number.isFinite(amount) ? amount : undefined, order: '', orderLabel: '' as const }

  const topUp = TOP_UP.exec(words)
  if (topUp) {
    const order = topUp[1] ?? paymentOrderId
    return {
      ...entry,
      kind: 'recharge',
      text: '充值到账',
      order,
      orderLabel: topUp[1] ? '订单号' : '记录编号',
    }
  }
  const kind = kinds.find(([, applies]) => applies(words, amount))?.[0] ?? 'other'
  const text = words.endsWith('注册初始额度') ? '注册初始额度' : words || '积分变动'
  return { ...entry, kind, text }
}

export type DayOfUse = { day: number; date: Date; used: number }

/** What was used on each day of a month. The service's own sums come first where it has any. */
export function dailyUsage(
  rows: LedgerRow[],
  now: Date,
  usage = rows.flatMap(row => {
    const { kind, delta } = readLedgerRow(row)
    return kind === 'spend' && delta ? [{ createdAt: row.createdAt, spent: Math.abs(delta) }] : []
  }),
): DayOfUse[] {
  const [year, month] = [now.getFullYear(), now.getMonth()]
  const days = Array.from({ length: new Date(year, month + 1, 0).getDate() }, (_none, index) => ({
    day: index + 1,
    date: new Date(year, month, index + 1),
    used: 0,
  }))
  for (const { createdAt, spent } of usage) {
    const time = new Date(createdAt ?? '')
    if (time.getFullYear() === year && time.getMonth() === month) days[time.getDate() - 1]!.used += spent
  }
  return days
}

/** The service answers with this many rows at most. */
export const MOST_ROWS = 200

/** The day in the middle of which the rows end. The service has counted all of it. */
export function cutDay(rows: LedgerRow[], usage: DayOfUse[]) {
  if (rows.length < MOST_ROWS) return undefined
  const oldest = new Date(rows.at(-1)!.createdAt ?? '').toDateString()
  return usage.find(({ date }) => date.toDateString() === oldest)
}

const bom = '\uFEFF'

/** The rows as a table for other programs, which take the mark at its start as a sign of UTF-8. */
export function ledgerCsv(rows: LedgerRow[], detailLabel: string) {
  const head = ['时间', '事项', detailLabel, '积分', '订单号'].map(label => translateUi(label))
  const lines = rows.map(row => {
    const { kind, text, delta, order } = readLedgerRow(row)
    return [row.createdAt, translateUi(creditKinds[kind]), translateUi(text), delta, order]
  })
  const field = (value: unknown) => `"${String(value ?? '').replaceAll('"', '""')}"`
  return bom + [head, ...lines].map(line => line.map(field).join(',')).join('\n')
}

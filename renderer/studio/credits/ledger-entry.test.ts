/*
 * Pins down how ledger rows are sorted into kinds, added up by local day and written as CSV. The
 * rows are made by hand, with dates built from local time, so the results hold in any time zone.
 */
import { expect, test } from 'vitest'
import { cutDay, dailyUsage, ledgerCsv, MOST_ROWS, readLedgerRow } from './ledger-entry.ts'

// Some reasons lie on the border between kinds: the fifth contains 补扣 yet is spending, and 图片生成 is
// spending at -4 but `other` at 4.
test.each([
  ['充值到账 A17', 50, { kind: 'recharge', order: 'A17', orderLabel: '订单号' }],
  ['充值到账', 50, { kind: 'recharge', order: 'pay-1', orderLabel: '记录编号' }],
  ['新用户注册初始额度', 100, { kind: 'grant', text: '注册初始额度' }],
  ['图片生成失败退还', 4, { kind: 'refund' }],
  ['文本模型实际用量补扣', -1, { kind: 'spend' }],
  ['管理员调整', -1, { kind: 'adjustment' }],
  ['图片生成', -4, { kind: 'spend', delta: -4 }],
  ['图片生成', 4, { kind: 'other' }],
  ['', null, { kind: 'other', text: '积分变动', delta: undefined }],
])('“%s” with %s', (reason, delta, entry) => {
  // Each row carries `pay-1`, which may only surface where a top-up names no order itself.
  expect(readLedgerRow({ reason, delta, paymentOrderId: 'pay-1' })).toMatchObject(entry)
})

test('each day of the month has its use, by the reader’s calendar', () => {
  // Months count from 0, so `at(1, 3)` is 3 February. One minute before midnight, a count by UTC
  // would land on the wrong day in zones behind it.
  const at = (month: number, day: number) => new Date(2026, month, day, 23, 59).toISOString()
  const rows = [
    { createdAt: at(1, 3), reason: '图片生成', delta: -4 },
    { createdAt: at(1, 3), reason: 'Agent 对话', delta: '-0.5' },
    { createdAt: at(0, 3), reason: '图片生成', delta: -9 },
    { createdAt: 'never', reason: '图片生成', delta: -9 },
  ]
  const days = dailyUsage(rows, new Date(2026, 1, 10))
  expect(days).toHaveLength(28)
  // 4 + 0.5; the January row and the unreadable date drop out.
  expect(days.filter(({ used }) => used)).toMatchObject([{ day: 3, used: 4.5 }])
  expect(dailyUsage(rows, new Date(2026, 1, 10), [{ createdAt: at(1, 28), spent: 7 }])[27]!.used).toBe(7)
})

test('where the rows end within a day, the service’s sum says what was used on it', () => {
  const now = new Date(2026, 1, 10)
  const createdAt = new Date(2026, 1, 3, 12).toISOString()
  const rows = Array.from({ length: MOST_ROWS }, () => ({ createdAt, reason: '图片生成', delta: -1 }))
  const usage = dailyUsage(rows, now, [{ createdAt, spent: 700 }])
  // The rows alone would add up to 200, so 700 shows that the given sum is used.
  expect(cutDay(rows, usage)).toMatchObject({ day: 3, used: 700 })
  expect(cutDay(rows.slice(1), usage)).toBeUndefined()
})

test('the table quotes what it holds', () => {
  const csv = ledgerCsv([{ createdAt: '2026-02-01T00:00:00Z', reason: '说"好", 退还', delta: 4 }], '明细')
  expect(csv).toBe(
    '\uFEFF"时间","事项","明细","积分","订单号"\n"2026-02-01T00:00:00Z","退回","说""好"", 退还","4",""',
  )
})

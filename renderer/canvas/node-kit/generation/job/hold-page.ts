import { ElMessage } from 'element-plus'
import { translateUi } from '#renderer/i18n'
import { onPageSave } from '#renderer/page'

/** What the user has agreed to pay for, as long as only this page knows of it. */
const orders = new Set<Promise<unknown>>()
let release = () => {}
/** A shorter wait needs no words. */
const UNNOTICED_MS = 500

/** Nobody leaves the canvas, and the window doesn't close, before the order has gone out. */
export function holdPage<Answer>(order: Promise<Answer>) {
  if (!orders.size) release = onPageSave(untilSent)
  orders.add(order)
  const sent = () => {
    orders.delete(order)
    if (!orders.size) release()
  }
  order.then(sent, sent)
  return order
}

async function untilSent() {
  let notice: ReturnType<typeof ElMessage.info> | undefined
  const say = () => (notice = ElMessage.info({ message: translateUi('正在提交已确认的生成…'), duration: 0 }))
  const timer = setTimeout(say, UNNOTICED_MS)
  while (orders.size) await Promise.allSettled(orders)
  clearTimeout(timer)
  notice?.close()
}

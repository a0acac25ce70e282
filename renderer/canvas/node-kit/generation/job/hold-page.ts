import { PAGE_SAVE_MS } from '#contracts/desktop/save-limits'
import { failure } from '#contracts/errors'
import { pause } from '#contracts/pause'
import { sayWhileWaiting } from '#renderer/canvas/editing/say-while-waiting'
import { showNodeErrorNotice } from '#renderer/kit'
import { onPageSave } from '#renderer/page'

/** What the user has agreed to pay for, as long as only this page knows of it; each tells whether it still has to wait. */
const orders = new Map<Promise<unknown>, () => boolean>()
let release = () => {}
/** Nobody leaves the canvas, and the window doesn't close, before the order has gone out. */
export function holdPage<Answer>(order: Promise<Answer>, waits = () => false) {
  if (!orders.size) release = onPageSave(saveOrders)
  const sent = Promise.allSettled([order]).then(() => {
    orders.delete(sent)
    if (!orders.size) release()
  })
  orders.set(sent, waits)
  return order
}

async function saveOrders() {
  try {
    await ordersSent()
  } catch (error) {
    showNodeErrorNotice(error, '')
    throw error
  }
}

/** Fails, and says what is missing, once no order has gone out for a while: the user may leave all the same. */
export async function ordersSent() {
  if (!orders.size) return
  async function giveUp() {
    if (!orders.values().every(waits => waits())) await pause(PAGE_SAVE_MS)
    throw failure('部分已确认的生成尚未提交，也未扣费', 422, { isUnfinished: true })
  }
  await sayWhileWaiting('正在提交已确认的生成…', async () => {
    while (orders.size) await Promise.race([...orders.keys(), giveUp()])
  })
}

/** What hasn't gone out by now ends with the canvas. */
export function giveUpOrders() {
  orders.clear()
  release()
}

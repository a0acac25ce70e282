import { until } from '@vueuse/core'
import { shallowReactive, watch } from 'vue'
import { PAGE_SAVE_MS } from '#contracts/desktop/save-limits'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { pause } from '#contracts/pause'
import { sayWhileWaiting } from '#renderer/canvas/editing/say-while-waiting'
import { translateUi } from '#renderer/i18n'
import { askToConfirm, showErrorToast, showNodeErrorNotice } from '#renderer/kit'
import { onPageSave } from '#renderer/page'

/** A node, and another whose new result its order waits for; by their names. */
export type Wait = { node: string; source: string }

/** What the user has agreed to pay for, as long as only this page knows of it; each tells for what it still has to wait. */
const orders = shallowReactive(new Map<Promise<unknown>, () => Wait | undefined>())
let release = () => {}
/** Nobody leaves the canvas, and the window doesn't close, before the order has gone out. */
export function holdPage<Answer>(order: Promise<Answer>, waitsFor: () => Wait | undefined = () => undefined) {
  if (!orders.size) release = onPageSave(saveOrders)
  const sent = Promise.allSettled([order]).then(() => {
    orders.delete(sent)
    if (!orders.size) release()
  })
  orders.set(sent, waitsFor)
  return order
}

/** While only the canvas is left, the page can ask; before the window closes, the host does. */
async function saveOrders({ stays }: { stays: boolean }) {
  try {
    await ordersSent()
  } catch (error) {
    showNodeErrorNotice(error, '')
    throw error
  }
  if (stays ? await leavesOrders() : !waits().length) return
  const error = failure(waitingText(waits()), 422, { isUnfinished: true, isDeclined: stays })
  if (!stays) showErrorToast(error, '')
  throw error
}

const waits = () => [...orders.values()].flatMap(waitsFor => waitsFor() ?? [])

function waitingText([first, ...others]: readonly Wait[]) {
  const { node, source } = first!
  return others.length
    ? msg`${others.length + 1} 个节点还在等其他节点，例如“${node}”在等“${source}”。现在离开，它们不会生成，也不扣费。`
    : msg`“${node}”还在等“${source}”。现在离开，它不会生成，也不扣费。`
}

/** Whether the user, who is about to leave, gives up what still waits for other results. */
export async function leavesOrders(): Promise<boolean> {
  if (!waits().length) return true
  const changed = new AbortController()
  const stop = watch(
    () => waits().length,
    () => changed.abort(),
  )
  const leaves = await askToConfirm({
    title: translateUi('离开项目？'),
    message: translateUi(waitingText(waits())),
    confirm: translateUi('离开'),
    cancel: translateUi('留在项目'),
    signal: changed.signal,
  })
  stop()
  if (!changed.signal.aborted) return leaves
  await ordersSent() // what has gone on meanwhile is made, whoever leaves
  return leavesOrders()
}

/** Resolves once all has gone out that can. Fails, and says what is missing, when nothing has for a while. */
export async function ordersSent() {
  const going = () => [...orders.values()].filter(waitsFor => !waitsFor()).length
  if (!going()) return
  async function giveUp() {
    await pause(PAGE_SAVE_MS)
    throw failure('部分已确认的生成尚未提交，也未扣费', 422, { isUnfinished: true })
  }
  await sayWhileWaiting('正在提交已确认的生成…', async () => {
    while (going()) await Promise.race([until(going).changed(), giveUp()])
  })
}

/** What hasn't gone out by now ends with the canvas. */
export function giveUpOrders() {
  orders.clear()
  release()
}

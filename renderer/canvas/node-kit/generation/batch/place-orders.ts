import { ElMessage } from 'element-plus'
import { shallowReactive, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { nodeDataFlow } from '#renderer/canvas/core/ports/data-flow'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { canvasNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { holdPage, type Wait } from '#renderer/canvas/node-kit/generation/job/hold-page'
import { openJobOf } from '#renderer/canvas/node-kit/generation/job/open-job'
import { translateUi } from '#renderer/i18n'
import { showErrorToast, showNodeErrorNotice } from '#renderer/kit'

/** What the user has agreed to have generated. */
export type AgreedOrder = {
  nodeId: string
  /** The node's function for it. */
  name: string
  /** What it was said to cost. */
  points: number
  /** Nodes whose results it refers to, and which are being made anew. */
  sources: readonly string[]
}

/** The page has six connections to its server, and the canvas is to be saved meanwhile. */
const MOST_AT_ONCE = 4

/** Orders that go out once another node has its new result, by their own node: the other's name, and a way to stop it. */
export const laterOrders = perCanvas('laterOrders', () =>
  shallowReactive(new Map<string, { source: string; cancel: () => void }>()),
)

/** Resolves once all have gone out but those that wait for others. Whatever fails, the user is told. */
export async function placeOrders(graph: CanvasGraph, work: CanvasWork, orders: readonly AgreedOrder[]) {
  const tools = canvasNodeTools(graph)
  const later = laterOrders(graph)
  const gate = createGate(MOST_AT_ONCE)
  const placed = new Map<AgreedOrder, Promise<unknown>>()
  const waiting = shallowReactive(new Map<AgreedOrder, Wait>())

  function place(order: AgreedOrder) {
    if (!placed.has(order)) placed.set(order, order.sources.length ? placeLater(order) : send(order))
    return placed.get(order)!
  }

  const send = ({ nodeId, name, points }: AgreedOrder, signal = work.signal) =>
    gate(() => tools.call({ nodeId, name, args: { expectedGroupPoints: points } }, signal))

  async function placeLater(order: AgreedOrder) {
    const { nodeId, sources } = order
    const own = new AbortController()
    const signal = AbortSignal.any([work.signal, own.signal])
    const nameOf = (id: string) => nodeDisplayLabel(graph.findNode(id) ?? { id })
    const name = nameOf(nodeId)
    const awaited = sources.flatMap(id => {
      const first = orders.find(other => other.nodeId === id)
      // what was being made when the user was asked may be there by now
      if (!first && !isWorking(graph, id)) return []
      return { source: nameOf(id), first, renewed: watchSource(graph, nodeId, id, signal) }
    })
    try {
      // twice, since an undo may take back the result of one while another is still being made
      for (const { source, first, renewed } of [...awaited, ...awaited]) {
        later.set(nodeId, { source, cancel: () => own.abort() })
        waiting.set(order, { node: name, source })
        if (first) await place(first).catch(() => {}) // that is told by itself
        const isRenewed = await work.step(renewed())
        if (!graph.findNode(nodeId))
          return void ElMessage.info(translateUi(msg`“${name}”已删除，不会生成，也不扣费。`))
        if (!isRenewed) throw failure(msg`“${name}”没有开始生成，也未扣费：“${source}”没有新的结果。`, 409)
      }
      await work.step(waitForNodeBody(graph, nodeId, signal))
      waiting.delete(order)
      await send(order, signal)
    } finally {
      waiting.delete(order)
      later.delete(nodeId)
    }
  }

  const ends = orders.map(order => {
    // nobody may be looking by the time that a later one fails
    const tell = order.sources.length ? showNodeErrorNotice : showErrorToast
    const end = place(order).catch(error => tell(error, '操作未完成，请重试。'))
    return holdPage(end, () => waiting.get(order))
  })
  await Promise.all(ends.filter((_, index) => !orders[index]!.sources.length))
}

/** Lets so many run at once, and the others in the order in which they come. */
function createGate(most: number) {
  const waiting: (() => void)[] = []
  let free = most
  return async (run: () => Promise<unknown>) => {
    if (free) free--
    else await new Promise<void>(resolve => void waiting.push(resolve))
    await run().finally(() => (waiting.length ? waiting.shift()!() : free++))
  }
}

function isWorking(graph: CanvasGraph, nodeId: string) {
  const node = graph.findNode(nodeId)
  return node !== undefined && openJobOf(node) !== undefined
}

/**
 * Call it before the source is ordered. What it gives waits until the source's job has ended, and tells whether something
 * else arrives at the node now; nothing does once their wire is cut.
 */
function watchSource(graph: CanvasGraph, nodeId: string, source: string, signal: AbortSignal) {
  const { getTargetValues } = nodeDataFlow(graph)
  const arriving = () =>
    JSON.stringify(getTargetValues(nodeId, 'in').filter(value => value.source === source))
  let before = arriving()
  /** Whoever cuts the wire from then on wants the rest without it. */
  let hasCome = false
  // an undo may show an earlier result while the new one is being made
  const stopNoting = watch(
    () => isWorking(graph, source) && arriving(),
    now => {
      if (now) return void (before = now)
      hasCome = ![before, '[]'].includes(arriving())
      stopNoting()
    },
  )
  return async () => {
    const ended = Promise.withResolvers<void>()
    const stop = watch(
      () => arriving() === '[]' || !isWorking(graph, source),
      hasEnded => hasEnded && ended.resolve(),
      { immediate: true },
    )
    const abort = () => ended.reject(signal.reason)
    signal.addEventListener('abort', abort)
    if (signal.aborted) abort()
    await ended.promise.finally(() => {
      stop()
      signal.removeEventListener('abort', abort)
    })
    return arriving() !== before && (hasCome || arriving() !== '[]')
  }
}

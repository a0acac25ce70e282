import { onScopeDispose, ref, shallowReactive, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

const LONGEST_WAIT_MS = 120_000

/** For each node whose body has loaded or failed: its error, empty when there is none. */
const bodies = perCanvas('nodeBodies', () => shallowReactive(new Map<string, string>()))

/** Nodes whose bodies have yet to get a part on which some of their functions depend. */
const incomplete = perCanvas('incompleteBodies', () => shallowReactive(new Set<string>()))

/** In a node's body: whoever waits for it waits until this holds, too. */
export function useBodyCompletion(graph: CanvasGraph, nodeId: string, isComplete: () => boolean) {
  const nodes = incomplete(graph)
  watch(isComplete, now => (now ? nodes.delete(nodeId) : nodes.add(nodeId)), {
    immediate: true,
    flush: 'sync',
  })
  onScopeDispose(() => nodes.delete(nodeId))
}

/** Nodes that do without a body for now. `useLateBodies` brings them all in their turn. */
export const lateBodies = perCanvas('lateBodies', () => ({
  /** How large each is drawn meanwhile. */
  away: shallowReactive(new Map<string, Size>()),
  /** Those of them whose body somebody waits for. */
  asked: new Set<string>(),
  /** How often somebody has come who needs bodies, whether they were there or not. */
  calls: ref(0),
}))

/** In a node's host: tells those who wait why there will be no body, the empty text once it is there, else nothing. */
export function useNodeBodyState(graph: CanvasGraph, nodeId: string, state: () => string | undefined) {
  const states = bodies(graph)
  const tell = (error?: string) => (error === undefined ? states.delete(nodeId) : states.set(nodeId, error))
  watch(state, tell, { immediate: true, flush: 'sync' })
  onScopeDispose(tell)
}

/** Whether the node says, in place of its body, that it can't be drawn. */
export const hasBodyFailed = (graph: CanvasGraph, nodeId: string) => Boolean(bodies(graph).get(nodeId))

/** A node that does without its body gets it soon. */
export function askForBody(graph: CanvasGraph, nodeId: string) {
  const { away, asked, calls } = lateBodies(graph)
  if (away.has(nodeId)) asked.add(nodeId)
  calls.value++
}

/**
 * Waits until a node's body is there, and with it the node's functions and events. Groups have none, and nor has what
 * a collapsed group hides.
 */
export async function waitForNodeBody(
  graph: CanvasGraph,
  nodeId: string,
  signal?: AbortSignal,
  longest = LONGEST_WAIT_MS,
) {
  const type = graph.findNode(nodeId)?.type
  if (!type?.startsWith('remote-')) return
  signal?.throwIfAborted()
  const isHidden = () => graph.findNode(nodeId)?.hidden
  const isThere = () => bodies(graph).has(nodeId) && !incomplete(graph).has(nodeId)
  const isSettled = () => !graph.findNode(nodeId) || isHidden() || isThere()
  const settled = Promise.withResolvers<void>()
  const abort = () => settled.reject(signal!.reason)
  signal?.addEventListener('abort', abort)
  askForBody(graph, nodeId)
  const stop = watch(isSettled, now => now && settled.resolve(), { immediate: true, flush: 'sync' })
  // one that ran on would hold the canvas, also after it was closed
  const limit = setTimeout(settled.resolve, longest)
  try {
    await settled.promise
  } finally {
    clearTimeout(limit)
    stop()
    signal?.removeEventListener('abort', abort)
  }
  if (!graph.findNode(nodeId)) throw failure(msg`节点已移除：${nodeId}`, 409)
  if (isHidden()) return
  const error = bodies(graph).get(nodeId)
  if (error === undefined) throw failure('画布初始化超时', 504)
  if (error) throw failure(msg`节点加载失败：${error}`, 409)
}

/** For whoever looks at all nodes: waits until none does without its body. One that can't be drawn is there, too. */
export async function waitForAllBodies(graph: CanvasGraph, signal?: AbortSignal) {
  await Promise.allSettled([...lateBodies(graph).away.keys()].map(id => waitForNodeBody(graph, id, signal)))
  signal?.throwIfAborted()
}

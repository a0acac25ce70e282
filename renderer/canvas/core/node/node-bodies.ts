import { until } from '@vueuse/core'
import { onScopeDispose, shallowReactive, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

/** For each node whose body has loaded or failed: its error, empty when there is none. */
const bodies = perCanvas('nodeBodies', () => shallowReactive(new Map<string, string>()))

/** In a node's host: tells those who wait why there will be no body, the empty text once it is there, else nothing. */
export function useNodeBodyState(graph: CanvasGraph, nodeId: string, state: () => string | undefined) {
  const states = bodies(graph)
  const tell = (error?: string) => (error === undefined ? states.delete(nodeId) : states.set(nodeId, error))
  watch(state, tell, { immediate: true, flush: 'sync' })
  onScopeDispose(tell)
}

/** Whether the node says, in place of its body, that it can't be drawn. */
export const hasBodyFailed = (graph: CanvasGraph, nodeId: string) => Boolean(bodies(graph).get(nodeId))

/**
 * Waits until a node's body is there, and with it the node's functions and events. Groups have none, and nor has what
 * a collapsed group hides.
 */
export async function waitForNodeBody(graph: CanvasGraph, nodeId: string, signal?: AbortSignal) {
  const type = graph.findNode(nodeId)?.type
  if (!type?.startsWith('remote-')) return
  const aborted = Promise.withResolvers<never>()
  const abort = () => aborted.reject(signal!.reason)
  signal?.throwIfAborted()
  signal?.addEventListener('abort', abort)
  const isHidden = () => graph.findNode(nodeId)?.hidden
  const settled = () => !graph.findNode(nodeId) || isHidden() || bodies(graph).has(nodeId)
  try {
    await Promise.race([until(settled).toBe(true, { timeout: 120_000 }), aborted.promise])
  } finally {
    signal?.removeEventListener('abort', abort)
  }
  if (!graph.findNode(nodeId)) throw failure(msg`节点已移除：${nodeId}`, 409)
  if (isHidden()) return
  const error = bodies(graph).get(nodeId)
  if (error === undefined) throw failure('画布初始化超时', 504)
  if (error) throw failure(msg`节点加载失败：${error}`, 409)
}

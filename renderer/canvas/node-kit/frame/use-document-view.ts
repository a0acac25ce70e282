/*
 * Registers a mount function for a node while its body is ready; calling it records the element
 * that the body is to be shown in, and gives back a function that ends the loan. Targets and
 * mounts are shared per graph and keyed by node id, so both cleanups check that an entry is still
 * their own.
 */
import { computed, nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeDocumentsOf } from '#renderer/canvas/core/graph/document-views'
import { updatePortPlaces } from './port-places.ts'

/** Lets the documents borrow a node's body once it is ready. A placeholder of its size keeps its place meanwhile. */
export function useDocumentView(graph: CanvasGraph, node: GraphNode, isReady: () => boolean) {
  const { targets, mounts } = nodeDocumentsOf(graph)
  const target = computed(() => targets.get(node.id))
  const placeholder = shallowRef<{ width: string; height: string }>()
  let latest = 0

  function mount(element: HTMLElement) {
    if (!element.isConnected) throw failure('节点视图尚未就绪', 409)
    const { width, height } = node.dimensions
    // Measured only on the first loan: when the body moves from one document to another, the size
    // from before it left is kept.
    if (!target.value) placeholder.value = { width: `${width || 220}px`, height: `${height || 128}px` }
    targets.set(node.id, element)
    const own = ++latest
    return () => {
      // A later mount has taken the body over, so this older release must not send it home.
      if (own !== latest) return
      targets.delete(node.id)
      void nextTick(() => updatePortPlaces(graph, node.id))
    }
  }

  const withdraw = () => mounts.get(node.id) === mount && mounts.delete(node.id)
  watch(isReady, ready => (ready ? mounts.set(node.id, mount) : withdraw()), { immediate: true })
  onScopeDispose(() => {
    if (withdraw()) targets.delete(node.id)
    latest++
  })
  return { target, placeholder }
}

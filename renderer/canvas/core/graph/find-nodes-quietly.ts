import type { GraphNode, VueFlowStore } from '@vue-flow/core'
import { computed, type ComputedRef } from 'vue'

/**
 * Whoever asks the graph for a node is woken by every node that comes or goes, and so each new one would draw all
 * edges anew. From here on, only the node that was asked for wakes them.
 */
export function findNodesQuietly(graph: VueFlowStore) {
  const { findNode: findAmongAll } = graph
  const byId = new Map<string, ComputedRef<GraphNode | undefined>>()

  function findNode(id: string | null | undefined) {
    if (!id) return undefined
    const found = byId.get(id) ?? computed(() => findAmongAll(id))
    byId.set(id, found)
    return found.value
  }
  Object.assign(graph, { findNode })
}

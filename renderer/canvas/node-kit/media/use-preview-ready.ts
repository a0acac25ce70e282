import { computed } from 'vue'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useNodeInSight } from '#renderer/canvas/core/graph/use-in-sight'

/** Turns true, for good, once the node has come near the view or was selected: its media may load then. */
export function usePreviewReady(node: GraphNode) {
  const inSight = useNodeInSight(node)
  return computed<boolean>(ready => ready || node.selected || inSight.value)
}

import { computed } from 'vue'
import type { GraphNode } from '#renderer/canvas/graph/canvas-graph'
import { useNodeNearness } from '#renderer/canvas/graph/use-nearness'

/** Turns true, for good, once the node has come near the view or was selected: its media may load then. */
export function usePreviewReady(node: GraphNode) {
  const nearness = useNodeNearness(node)
  return computed<boolean>(ready => ready || node.selected || nearness.value === 'near')
}

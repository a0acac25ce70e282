import { watch } from 'vue'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'

/** Several nodes that were selected one by one get the same frame around them as those selected by a drag. */
export function useSelectionBox({
  getSelectedNodes,
  userSelectionActive,
  nodesSelectionActive,
}: CanvasGraph) {
  let own = false
  watch(
    () => !userSelectionActive.value && getSelectedNodes.value.length > 1,
    several => {
      if (several && !nodesSelectionActive.value) own = nodesSelectionActive.value = true
      else if (!several && own) own = nodesSelectionActive.value = false
    },
  )
}

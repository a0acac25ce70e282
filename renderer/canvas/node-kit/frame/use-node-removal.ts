import { ref } from 'vue'
import { deleteForUser } from '#renderer/canvas/editing/delete-nodes'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { showErrorToast } from '#renderer/kit'

/** Takes a node off the canvas by a button of its own, as one step to undo. */
export function useNodeRemoval(graph: CanvasGraph, node: GraphNode) {
  const batch = useCanvasService('batchCanvasHistory')
  const signal = useCanvasService('canvasOperationSignal')
  const removing = ref(false)
  return {
    removing,
    async remove() {
      removing.value = true
      try {
        await deleteForUser(graph, batch, [node], signal())
      } catch (error) {
        showErrorToast(error, '节点删除失败')
      }
      removing.value = false
    },
  }
}

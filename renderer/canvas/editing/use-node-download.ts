import { ref } from 'vue'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { showErrorToast } from '#renderer/kit'
import { downloadNodes } from './download-nodes.ts'

/** For a button that saves all that nodes hold. What fails is told. */
export function useNodeDownload(graph: CanvasGraph) {
  const files = useCanvasService('workspaceFiles')
  const downloading = ref(false)
  return {
    downloading,
    async download(nodes: readonly GraphNode[], name: string) {
      downloading.value = true
      try {
        await downloadNodes(graph, nodes, files(), name)
      } catch (error) {
        showErrorToast(error, '批量下载失败')
      }
      downloading.value = false
    },
  }
}

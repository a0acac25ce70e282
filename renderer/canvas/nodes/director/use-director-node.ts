import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { canAddNode } from '#renderer/canvas/core/kinds/node-kinds'
import { newNodeAssetPath } from '#renderer/canvas/core/node/node-asset-paths'
import { useCanvasCover } from '#renderer/canvas/core/services/canvas-cover'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { useNodeRemoval } from '#renderer/canvas/node-kit/frame/use-node-removal'
import { usePreviewReady } from '#renderer/canvas/node-kit/media/use-preview-ready'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { useDirector, type DirectorNodeData } from '#renderer/director'
import { translateUi } from '#renderer/i18n'
import { typeOfExport, useNodesBeside } from './use-nodes-beside.ts'

/** Hands a stage what it needs of the canvas. */
export function useDirectorNode({ node, nodeEvent }: NodeContext) {
  const files = useCanvasService('workspaceFiles')
  const previewReady = usePreviewReady(node)
  const { addSibling, ...targets } = useNodesBeside(node)

  const director = useDirector({
    nodeId: node.id,
    data: node.data as DirectorNodeData,
    files,
    async upload(file) {
      const path = newNodeAssetPath(node.id, file.name)
      await files().write(path, file, true)
      return path
    },
    isPreviewReady: () => previewReady.value,
    canExport: kind => canAddNode(typeOfExport(kind)),
    ...targets,
    addSibling: () => addSibling(translateUi('导演台')),
    remove: useNodeRemoval(useCanvasGraph(), node).remove,
  })

  nodeEvent.on('save', director.hooks.save)
  nodeEvent.on('delete', director.hooks.delete)
  nodeEvent.on('copy', director.hooks.copy)
  useCanvasCover(() => director.editorOpen.value)
  return director
}

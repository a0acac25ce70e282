/*
 * Connects a stage to the canvas around it: file storage, export targets, sibling stages, removal
 * with undo, and the node's events. Canvas services are looked up at setup but mostly called
 * later, when the stage asks for something. Removing goes in a fixed order: the node leaves the
 * graph, the focus is cleared, and then a notice offers to undo it.
 */
import { ElButton, ElMessage } from 'element-plus'
import { h, nextTick, watch } from 'vue'
import { msg } from '#contracts/i18n/message'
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
import { showErrorToast } from '#renderer/kit'
import { typeOfExport, useNodesBeside } from './use-nodes-beside.ts'

/** Hands a stage what it needs of the canvas. */
export function useDirectorNode({ node, nodeEvent }: NodeContext) {
  const files = useCanvasService('workspaceFiles')
  const graph = useCanvasGraph()
  const removal = useNodeRemoval(graph, node)
  const lastStep = useCanvasService('lastCanvasStep')
  const inFront = useCanvasService('canvasInFront')
  const previewReady = usePreviewReady(node)
  // `addSibling` is taken out because the stage calls it without a label; the other functions are
  // handed on as they are.
  const { addSibling, ...targets } = useNodesBeside(node)

  /** For as long as nothing else has been done, and its canvas is the one in front. */
  function offerUndo() {
    const { isLast, undo } = lastStep()
    // A failed undo ends in a toast, since nobody awaits the click.
    const onClick = () => void undo().catch(error => showErrorToast(error, '恢复画布失败'))
    const style = { textDecoration: 'underline' }
    const button = h(ElButton, { link: true, type: 'primary', style, onClick }, () => translateUi('撤销'))
    const text = translateUi(msg`已删除：${String(node.data.label ?? '')}`)
    const message = h('span', [text, ' ', button])
    // `onClose` names `stop` before its declaration. That works because closing happens later,
    // when the watcher below exists.
    const notice = ElMessage({ message, type: 'success', duration: 6000, onClose: () => stop() })
    // The notice closes as soon as another step is done or the canvas leaves the front. Closing
    // it, by timer or otherwise, stops the watcher in turn.
    const stop = watch(
      () => isLast() && inFront.value,
      holds => holds || notice.close(),
    )
  }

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
    async remove() {
      await removal.remove()
      // A node that is still in the graph was not removed, so there is nothing to undo.
      if (graph.findNode(node.id)) return
      // Waits for the DOM to follow the removal; blurring earlier could miss the element that ends
      // up with the focus.
      await nextTick()
      // the closed dialog has handed the focus to another node, where the canvas's keys don't count
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
      offerUndo()
    },
  })

  nodeEvent.on('save', director.hooks.save)
  nodeEvent.on('delete', director.hooks.delete)
  nodeEvent.on('copy', director.hooks.copy)
  // A getter, so that the cover follows the editor as it opens and closes.
  useCanvasCover(() => director.editorOpen.value)
  return director
}

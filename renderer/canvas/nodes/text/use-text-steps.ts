import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { textDocumentOf } from '#renderer/canvas/editing/texts/text-documents'

/** Makes a change of the node's text a step of undo on the canvas: the next one mustn't take more than that away. */
export function useTextSteps({ id }: GraphNode) {
  const graph = useCanvasGraph()
  const recordAside = useCanvasService('recordAside')
  const edit = (text: string) => () => {
    const found = graph.findNode(id) // the node itself may have gone and come back
    if (found) textDocumentOf(graph, found).edit(text)
  }
  return (former: string, written: string) => {
    if (written !== former) recordAside({ undo: edit(former), redo: edit(written) })
  }
}

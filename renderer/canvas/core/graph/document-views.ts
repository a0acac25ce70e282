import { shallowReactive } from 'vue'
import type { CanvasGraph } from './canvas-graph.ts'
import { perCanvas } from './per-canvas.ts'

/** Nodes can be shown among the documents, away from the canvas. All by node id. */
export type NodeDocuments = {
  /** Where a node's body is shown while it isn't on the canvas. */
  targets: Map<string, HTMLElement>
  /** Shows a node in another element, until the answer is called. */
  mounts: Map<string, (element: HTMLElement) => () => void>
  /** Of plug-ins' nodes that save a document of their own. */
  states: Map<string, { dirty: boolean; error: string }>
}

export const nodeDocumentsOf = perCanvas('nodeDocuments', (): NodeDocuments => {
  return {
    targets: shallowReactive(new Map()),
    mounts: shallowReactive(new Map()),
    states: shallowReactive(new Map()),
  }
})

export const inDocumentView = (graph: CanvasGraph, { id }: { id: string }) =>
  nodeDocumentsOf(graph).targets.has(id)

/** The user works with it: it is selected, or shown among the documents. */
export const isActiveNode = (graph: CanvasGraph, node: { id: string; selected: boolean }) =>
  node.selected || inDocumentView(graph, node)

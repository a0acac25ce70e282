import { isChosen, type CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { assertNobodyWrites } from '#renderer/keys'

// Agents take away no words that the user is writing: on the canvas, among the documents, or enlarged over the page.

const holderOf = (selector: string) => document.activeElement?.closest<HTMLElement>(selector)

/** With `within`, other fields of the nodes don't matter. */
export function assertNodesUnwritten(graph: CanvasGraph, nodeIds: readonly string[], within = '*') {
  if (!holderOf(within)) return
  const { id, node } = holderOf('.vue-flow__node, .ext-view')?.dataset ?? {}
  const overPage = holderOf('#root') ? undefined : graph.nodes.value.find(each => isChosen(graph, each))?.id
  if (nodeIds.includes(id ?? node ?? overPage ?? '')) assertNobodyWrites()
}

export function assertCanvasUnwritten(canvasId: string, shown: string) {
  const isOnCanvas = holderOf('.vue-flow') || !holderOf('#root')
  const written = holderOf('.ext-view')?.dataset.path ?? (isOnCanvas ? shown : undefined)
  if (written === canvasId) assertNobodyWrites()
}

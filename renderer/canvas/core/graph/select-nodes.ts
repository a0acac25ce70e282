import { nextTick } from 'vue'
import { canvasTree } from '#creative-core/canvas-groups'
import { selectOnly, type CanvasGraph } from './canvas-graph.ts'

/** Selects just these nodes once they are drawn; of nodes in a chosen group, only the group. */
export async function selectNodes(graph: CanvasGraph, ids: readonly string[]) {
  await nextTick()
  const found = ids.map(id => graph.findNode(id)).filter(node => node !== undefined)
  const nodes = canvasTree(graph.nodes.value).topLevel(found)
  if (selectOnly(graph, nodes)) graph.nodesSelectionActive.value = nodes.length > 1
}

/** For what agents make: whoever has chosen something keeps it, and their next key is still for that. */
export async function selectIfFree(graph: CanvasGraph, ids: readonly string[]) {
  if (!graph.getSelectedNodes.value.length) await selectNodes(graph, ids)
}

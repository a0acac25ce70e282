import { watchEffect } from 'vue'
import { canvasTree } from '#creative-core/canvas-groups'
import { isGroup } from '#renderer/canvas/core/groups/group-frames'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'

/** Hides what lies in collapsed groups, at any depth, and shows the rest: whoever collapses, regroups or opens. */
export const useGroupVisibility = (graph: CanvasGraph) => watchEffect(() => applyGroupVisibility(graph))

function applyGroupVisibility(graph: CanvasGraph) {
  const { groupsAround } = canvasTree(graph.nodes.value)
  for (const node of graph.nodes.value) {
    const hidden = groupsAround(node).some(group => isGroup(group) && group.data.collapsed === true)
    if (Boolean(node.hidden) !== hidden) node.hidden = hidden || undefined
  }
  const gone = graph.nodes.value.filter(node => node.hidden && node.selected)
  if (gone.length) graph.removeSelectedNodes(gone)
}

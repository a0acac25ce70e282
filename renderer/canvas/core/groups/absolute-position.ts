import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { findGroupsAround, positionWithin } from '#creative-core/canvas-groups'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

/** Where one node lies on the canvas itself, without a look at the others. Fails where its groups make no sense. */
export function absoluteNodePosition(graph: Pick<CanvasGraph, 'findNode'>, node: GraphNode) {
  const groups = findGroupsAround(node, graph.findNode)
  if ((groups.at(-1) ?? node).parentNode) throw failure(msg`节点 ${node.id} 的分组关系无效`, 409)
  return positionWithin(node, groups)
}

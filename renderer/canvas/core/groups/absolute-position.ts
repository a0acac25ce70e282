import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

/** Where one node lies on the canvas itself, without a look at the others. Fails where its groups make no sense. */
export function absoluteNodePosition(graph: Pick<CanvasGraph, 'findNode'>, node: GraphNode): CanvasPoint {
  const total = { x: node.position.x, y: node.position.y }
  const passed = new Set([node])
  for (let at = node; at.parentNode;) {
    const group = graph.findNode(at.parentNode)
    if (!group || passed.has(group)) throw failure(msg`节点 ${node.id} 的分组关系无效`, 409)
    passed.add(group)
    total.x += group.position.x
    total.y += group.position.y
    at = group
  }
  return total
}

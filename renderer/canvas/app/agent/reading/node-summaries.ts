import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasGraph, GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'

const LONGEST_LABEL = 512

/** A node as agents see it in a list. */
export function nodeSummary(node: GraphNode) {
  const label = nodeDisplayLabel(node)
  return {
    id: node.id,
    type: node.type,
    label: label.slice(0, LONGEST_LABEL),
    ...(label.length > LONGEST_LABEL && { labelTruncated: true }),
    selected: Boolean(node.selected),
    parentId: node.parentNode || null,
  }
}

export const edgeSummary = ({ id, source, target, sourceHandle, targetHandle }: GraphEdge) => ({
  id,
  source,
  target,
  sourceHandle,
  targetHandle,
})

export function requireNode(graph: CanvasGraph, id: string) {
  const node = graph.findNode(id)
  if (!node) throw failure(msg`节点不存在：${id}`, 404, { missingNode: id })
  return node
}

/** For calls that do without nodes that aren't there, and only say so. */
export function knownNodeIds(graph: CanvasGraph, ids: readonly string[] = []) {
  const { known = [], ignored } = Object.groupBy(new Set(ids), id =>
    graph.findNode(id) ? 'known' : 'ignored',
  )
  if (ignored) console.warn('[canvas] unrecognized nodeIds ignored', ignored.slice(0, 20))
  return { known, note: ignored && { ignoredNodeIds: ignored.slice(0, 100) } }
}

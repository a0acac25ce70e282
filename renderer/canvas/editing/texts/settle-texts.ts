import { canvasTree } from '#creative-core/canvas-groups'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { measureNodes } from '#renderer/canvas/core/node/measure-nodes'
import { isUnread, readTexts } from './text-documents.ts'

/**
 * Texts grow when they are read: whoever lines up or frames nodes waits until these, and all that shares their groups,
 * are as high as they will be. One that can't be read stays as it is.
 */
export async function settleTexts(graph: CanvasGraph, nodes: readonly GraphNode[] = graph.nodes.value) {
  const { withMembers, groupsAround } = canvasTree(graph.nodes.value)
  const unread = withMembers([...nodes, ...nodes.flatMap(groupsAround)]).filter(isUnread)
  if (!unread.length) return
  await Promise.allSettled(unread.map(node => readTexts(graph, [node])))
  await measureNodes(graph)
}

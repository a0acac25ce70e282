import { pause } from '#contracts/pause'
import { untilAborted } from '#contracts/until-aborted'
import { canvasTree } from '#creative-core/canvas-groups'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { measureNodes } from '#renderer/canvas/core/node/measure-nodes'
import { lateBodies, waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import { isUnread, readTexts, TEXT_TYPE } from './text-documents.ts'

/** No other change can be made to the canvas meanwhile. */
const LONGEST_WAIT_MS = 30_000

/**
 * A text far from the view grows when it is read and gets its body: whoever lines up or frames nodes waits until these,
 * and all that shares their groups, are as high as they will be. One that can't be read, or not soon, stays as it is.
 */
export async function settleTexts(
  graph: CanvasGraph,
  signal: AbortSignal | undefined,
  nodes: readonly GraphNode[] = graph.nodes.value,
) {
  const { away } = lateBodies(graph)
  const { withMembers, groupsAround } = canvasTree(graph.nodes.value)
  const growing = withMembers([...nodes, ...nodes.flatMap(groupsAround)]).filter(
    node => isUnread(node) || (node.type === TEXT_TYPE && away.has(node.id)),
  )
  if (!growing.length) return
  const settled = growing.flatMap(node => [readTexts(graph, [node]), waitForNodeBody(graph, node.id, signal)])
  await untilAborted(Promise.race([Promise.allSettled(settled), pause(LONGEST_WAIT_MS)]), signal)
  await measureNodes(graph)
}

/*
 * Turns a clipboard marker back into nodes on the canvas. The stored record is opened against the
 * marker and the project directory, its nodes are checked for their types and given new ids, then
 * moved to the target point and added with their edges. All checks that can refuse the paste come
 * before the first change to the graph, so a failed one leaves the canvas as it was.
 */
import { failure } from '#contracts/errors'
import type { CanvasPoint } from '#creative-core/canvas-document'
import { STORYBOARD_TYPE } from '#creative-core/storyboard/storyboard-document'
import { selectOnly, type CanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { isNodeMarker, openClipboardRecord } from './clipboard-record.ts'
import { readClipboardRecord } from './clipboard-store.ts'
import { withNewIds } from './copy-nodes.ts'
import { GROUP_TYPE } from '#renderer/canvas/core/groups/group-frames'
import { keepTogether } from './keep-together.ts'

export type PasteOptions = {
  /** The directory of the open project. */
  directory: string
  /** Where the corner of what is pasted goes. */
  at: CanvasPoint
  canAddNode: (type: string) => boolean
  /** The selection stays as it is. */
  unselected?: boolean
  signal?: AbortSignal
}

/** Puts the nodes that a marker stands for on the canvas, and selects them as a rule. */
export async function pasteNodes(
  graph: CanvasGraph,
  marker: string,
  { directory, at, canAddNode, unselected, signal }: PasteOptions,
) {
  if (!isNodeMarker(marker)) throw failure('剪贴板中没有Quorvex节点')
  const copied = openClipboardRecord(await readClipboardRecord(signal), marker, directory)
  signal?.throwIfAborted()
  // Groups pass without being asked about; one refused type among the others stops the whole
  // paste.
  if (!copied.nodes.every(({ type }) => type === GROUP_TYPE || canAddNode(type!)))
    throw failure('请先安装并启用对应的节点插件', 409)

  const { nodes, edges } = withNewIds(copied)
  if ([...graph.nodes.value, ...nodes].some(({ type }) => type === STORYBOARD_TYPE)) keepTogether(nodes)
  const roots = nodes.filter(({ parentNode }) => !parentNode)
  // Only nodes without a parent are moved, since members are placed relative to their group. With
  // roots at x 100 and 250 and `at.x` 40, they land at 40 and 190.
  const left = Math.min(...roots.map(({ position }) => position.x))
  const top = Math.min(...roots.map(({ position }) => position.y))
  for (const root of roots)
    root.position = { x: at.x + root.position.x - left, y: at.y + root.position.y - top }
  graph.addNodes(nodes as object as GraphNode[])
  graph.addEdges(edges)
  const added = nodes.map(({ id }) => graph.findNode(id)!)
  if (!unselected && selectOnly(graph, added)) graph.nodesSelectionActive.value = roots.length > 1
  return { nodeIds: nodes.map(({ id }) => id), rootIds: roots.map(({ id }) => id) }
}

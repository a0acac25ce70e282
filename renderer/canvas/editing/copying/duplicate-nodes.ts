import { failure } from '#contracts/errors'
import type { CanvasPoint } from '#creative-core/canvas-document'
import { STORYBOARD_TYPE } from '#creative-core/storyboard/storyboard-document'
import type { CanvasGraph, GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { boundingBox, canvasBoxes } from '#renderer/canvas/core/groups/group-frames'
import { canvasMediaSources } from '#renderer/canvas/core/ports/media-sources'
import { beginCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { assertAdjustable } from '#renderer/canvas/editing/groups/group-nodes'
import { pageFileScope } from '#renderer/canvas/editing/page-file-scope'
import { translateUi } from '#renderer/i18n'
import { keepTogether } from './keep-together.ts'
import { readEdgeCopies, readNodeCopies } from './read-copies.ts'
import { remapCopies } from './remap-copies.ts'

export type DuplicateOptions = {
  signal?: AbortSignal
  /** Copies the wires that end at the copied nodes as well. */
  withEdges?: boolean
  /** Where copies go, by the id of the node that is copied; the others go to the right of all that is copied. */
  positions?: ReadonlyMap<string, CanvasPoint>
}

/** Copies nodes, with all that lies in them, beside where they are and into the same groups. */
export async function duplicateNodes(
  graph: CanvasGraph,
  nodes: readonly GraphNode[],
  { signal, withEdges = true, positions }: DuplicateOptions = {},
) {
  assertAdjustable(graph, nodes)
  const { withMembers, topLevel, groupsAround, boxOf } = canvasBoxes(graph.nodes.value)
  const originals = withMembers(nodes)
  const roots = new Set(topLevel(nodes))
  const involved = [...originals, ...[...roots].flatMap(groupsAround)]
  const work = beginCanvasWork(graph, [signal], {
    nodes: involved,
    unchanged: () => involved.map(({ parentNode }) => parentNode),
    message: '节点或分组关系已变化，请重新创建副本',
  })
  const copies = await readNodeCopies(graph, originals, work)
  if (canvasBoxes(graph.nodes.value).withMembers(nodes).length !== originals.length)
    throw failure('分组内容已变化，请重新创建副本', 409)
  assertAdjustable(graph, nodes)

  const hasBoard = originals.some(({ type }) => type === STORYBOARD_TYPE)
  const newIds = new Map(originals.map(({ id }) => [id, crypto.randomUUID() as string]))
  const { width } = boundingBox(originals.map(boxOf))
  originals.forEach((node, index) => {
    const copy = copies[index]!
    const { x, y } = node.position
    copy.id = newIds.get(node.id)!
    copy.parentNode = newIds.get(node.parentNode!) ?? node.parentNode
    copy.position = positions?.get(node.id) ?? { x: roots.has(node) ? x + width + 64 : x, y }
    // a storyboard's shots go by the names of what is copied with it
    if (hasBoard && canvasMediaSources([node]).length) return
    const label = `${node.data.label || translateUi('未命名节点')} - ${translateUi('副本')}`
    copy.data = { ...copy.data, label }
  })
  const arrives = ({ source, target }: GraphEdge) =>
    newIds.has(target) && graph.findNode(source) !== undefined
  const edges = readEdgeCopies(withEdges ? graph.edges.value.filter(arrives) : []).map(edge => ({
    ...edge,
    id: crypto.randomUUID(),
    source: newIds.get(edge.source) ?? edge.source,
    target: newIds.get(edge.target)!,
  }))
  if (hasBoard) keepTogether(copies)
  remapCopies({ nodes: copies, edges, newIds }, pageFileScope(), graph.nodes.value)
  graph.addNodes(copies as object as GraphNode[])
  graph.addEdges(edges)
  return { ids: newIds, rootIds: [...roots].map(({ id }) => newIds.get(id)!) }
}

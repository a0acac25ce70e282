import { ref } from 'vue'
import { failure } from '#contracts/errors'
import { normalizeCanvasDocument, type CanvasDocument, type CanvasNode } from '#creative-core/canvas-document'
import { copyText } from '#renderer/kit'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { beginCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { newNodeMarker } from './clipboard-record.ts'
import { writeClipboardRecord } from './clipboard-store.ts'
import { canvasBoxes } from '#renderer/canvas/core/groups/group-frames'
import { pageFileScope } from '#renderer/canvas/editing/page-file-scope'
import { readEdgeCopies, readNodeCopies } from './read-copies.ts'
import { remapCopies } from './remap-copies.ts'

export type CopyTarget = {
  /** The directory of the open project. */
  directory: string
  signal?: AbortSignal
  /** False leaves the system's clipboard alone: only who gets the marker can paste. */
  toSystemClipboard?: boolean
}

/** How many copies are on their way to the clipboard, which all canvases share. */
export const copiesUnderWay = ref(0)

/** Puts nodes, with all that lies in them and the wires between them, on the clipboard. */
export async function copyNodes(graph: CanvasGraph, nodes: readonly GraphNode[], target: CopyTarget) {
  copiesUnderWay.value++
  try {
    return await putOnClipboard(graph, nodes, target)
  } finally {
    copiesUnderWay.value--
  }
}

async function putOnClipboard(
  graph: CanvasGraph,
  nodes: readonly GraphNode[],
  { directory, signal, toSystemClipboard = true }: CopyTarget,
) {
  if (!directory) throw failure('请先打开项目', 409)
  const selection = await readSelection(graph, nodes, signal)
  const command = newNodeMarker()
  await writeClipboardRecord({ command, directory, ...selection }, signal)
  signal?.throwIfAborted()
  if (toSystemClipboard) await copyText(command)
  return { command, nodeCount: selection.nodes.length }
}

/** Nodes whose group isn't copied with them take their place on the canvas itself. */
async function readSelection(
  graph: CanvasGraph,
  chosen: readonly GraphNode[],
  signal?: AbortSignal,
  isRescue?: boolean,
) {
  const { withMembers, positionOf } = canvasBoxes(graph.nodes.value)
  const originals = withMembers(chosen)
  if (!originals.length) throw failure('请选择要复制的节点')
  const message = '节点已变化，请重新复制'
  const work = beginCanvasWork(graph, [signal], { nodes: originals, message })
  const copies = await readNodeCopies(graph, originals, work, isRescue)
  const ids = new Set(originals.map(({ id }) => id))
  originals.forEach((node, index) => {
    if (node.parentNode && !ids.has(node.parentNode)) {
      const { parentNode: _group, extent: _extent, ...copy } = copies[index]!
      copies[index] = { ...copy, position: positionOf(node), expandParent: false }
    }
  })
  const edges = graph.edges.value.filter(({ source, target }) => ids.has(source) && ids.has(target))
  return { nodes: copies, edges: readEdgeCopies(edges) }
}

/** The id of a node's or a wire's copy. */
type NewId = (id: string) => string

export type WholeCopyOptions = {
  newId?: NewId
  /** Better without what a node can't read than no copy at all. */
  isRescue?: boolean
}

/** The whole canvas under new ids, for a file of its own. */
export async function copyWholeCanvas(
  graph: CanvasGraph,
  signal?: AbortSignal,
  { newId, isRescue }: WholeCopyOptions = {},
): Promise<CanvasDocument> {
  const all = graph.nodes.value
  const selection = all.length ? await readSelection(graph, all, signal, isRescue) : { nodes: [], edges: [] }
  if (graph.nodes.value.length !== selection.nodes.length) throw failure('节点已变化，请重新复制', 409)
  const { x, y, zoom } = graph.viewport.value
  return normalizeCanvasDocument({
    quorvexCanvas: true,
    ...withNewIds(selection, newId),
    viewport: { x, y, zoom },
  })
}

/** Copies that can stand on a canvas beside what they were made from. */
export function withNewIds(
  { nodes, edges }: Pick<CanvasDocument, 'nodes' | 'edges'>,
  newId: NewId = () => crypto.randomUUID(),
) {
  const newIds = new Map(nodes.map(({ id }) => [id, newId(id)]))
  const copies = {
    newIds,
    newId,
    nodes: nodes.map((node): CanvasNode => {
      const parentNode = newIds.get(node.parentNode ?? '')
      return { ...node, id: newIds.get(node.id)!, ...(parentNode && { parentNode }) }
    }),
    edges: edges.map(edge => ({
      ...edge,
      id: newId(edge.id),
      source: newIds.get(edge.source)!,
      target: newIds.get(edge.target)!,
    })),
  }
  remapCopies(copies, pageFileScope())
  return { nodes: copies.nodes, edges: copies.edges }
}

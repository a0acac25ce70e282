import type { CanvasToolArguments, CanvasToolName } from '#contracts/agent/canvas-schemas'
import { failure } from '#contracts/errors'
import { nodeSummary, requireNode } from '#renderer/canvas/app/agent/reading/node-summaries'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { absoluteNodePosition } from '#renderer/canvas/core/groups/absolute-position'
import type { CanvasList } from '#renderer/canvas/workbench/canvas-list/use-canvas-list'
import type { WorkspaceFileClient } from '#renderer/files'

/** What an operation works on: one canvas, in front or not, and its project. */
export type OperationScope = {
  canvas: OpenCanvas
  graph: CanvasGraph
  list: CanvasList
  files: WorkspaceFileClient
  signal: AbortSignal
}

/** Something that agents can do. It checks all before it changes anything, and calls what the user's commands call. */
export type CanvasOperation<Name extends CanvasToolName = CanvasToolName> = {
  /** What it changes is one step of undo. */
  oneStep?: true
  /** It needs the sizes of nodes, also of those that have only just come. */
  measures?: true
  /** Its answer is the id of the canvas on which the conversation goes on. */
  leads?: true
  /** The canvas isn't saved after it. */
  unsaved?: true
  run(scope: OperationScope, args: CanvasToolArguments<Name>): unknown
}

export type Operations<Name extends CanvasToolName> = { [Each in Name]: CanvasOperation<Each> }

const LONGEST_RECEIPT = 100

/** A list in an answer: its beginning, and how long it really is. */
export const receipt = (listName: string, countName: string, list: readonly unknown[]) => ({
  [listName]: list.slice(0, LONGEST_RECEIPT),
  [countName]: list.length,
  truncated: list.length > LONGEST_RECEIPT,
})

export const placedNode = (graph: CanvasGraph, node: GraphNode) => ({
  ...nodeSummary(node),
  position: absoluteNodePosition(graph, node),
})

/** `size` is told of new nodes, which nothing has measured yet. */
export const nodeAnswer = (graph: CanvasGraph, node: GraphNode, size?: Size) => ({
  node: { ...placedNode(graph, node), size },
})

export const requireNodes = (graph: CanvasGraph, ids: readonly string[]) =>
  [...new Set(ids)].map(id => requireNode(graph, id))

/** Each item with its node, where two items for one node would contradict each other. */
export function withNodes<Item extends { nodeId: string }>(graph: CanvasGraph, items: readonly Item[]) {
  if (new Set(items.map(({ nodeId }) => nodeId)).size < items.length) throw failure('nodeId 不能重复')
  return items.map(item => ({ ...item, node: requireNode(graph, item.nodeId) }))
}

import {
  useNodeId,
  useVueFlow,
  type Connection,
  type GraphEdge as LibraryEdge,
  type GraphNode as LibraryNode,
  type VueFlowStore,
} from '@vue-flow/core'
import { nextTick, type Ref } from 'vue'
import type { NodeData } from '#renderer/canvas/core/node/node-data'
import { isLeftAlone } from '#renderer/keys'
import { applyChangesDirectly } from './apply-changes.ts'
import { inDocumentView } from './document-views.ts'
import { endWheelMoves } from './end-wheel-moves.ts'
import { findNodesQuietly } from './find-nodes-quietly.ts'
import { fitIntoFreeLane } from './free-lanes.ts'
import { guardViewport } from './guard-viewport.ts'

/** A node on the open canvas: what its file holds, and its place and state on the screen. */
export type GraphNode = LibraryNode<NodeData>
export type GraphEdge = LibraryEdge
/** Two ports that are, or may become, joined. */
export type GraphConnection = Connection

/**
 * One open canvas in memory: its nodes, edges and viewport, and what can be done to them. A node keeps its object
 * for as long as it is on the canvas: ask `findNode` again and compare, to see whether it is still the same one. So
 * does its `data`: write to its fields, and never replace it.
 */
export type CanvasGraph = Omit<VueFlowStore, 'nodes' | 'findNode' | 'getSelectedNodes' | 'updateNodeData'> & {
  nodes: Ref<GraphNode[]>
  findNode: (id: string | null | undefined) => GraphNode | undefined
  getSelectedNodes: Readonly<Ref<GraphNode[]>>
}

/**
 * The graph of a new canvas view, which lives as long as the calling component. Whatever the library does otherwise
 * than we need is changed here, in this order: the last one has the first word on `fitView`.
 */
export function createCanvasGraph(id: string): CanvasGraph {
  const graph = useVueFlow(id)
  findNodesQuietly(graph)
  applyChangesDirectly(graph)
  guardViewport(graph)
  endWheelMoves(graph)
  fitIntoFreeLane(graph)
  return graph
}

/** The graph around the calling component. */
export const useCanvasGraph = (): CanvasGraph => useVueFlow()

/** The node whose body the calling component belongs to; empty outside of one. */
export const useGraphNodeId = (): string => useNodeId()

/** Whether it is selected, and no other. */
export const isChosen = (graph: CanvasGraph, node: GraphNode) =>
  (node.selected && graph.getSelectedNodes.value.length === 1) || inDocumentView(graph, node)

/** Gives whether it did: nothing but the user's own hand takes the selection from a node in which they write. */
export function selectOnly(graph: CanvasGraph, nodes: GraphNode[]) {
  if (isLeftAlone(graph.vueFlowRef.value)) return false
  graph.removeSelectedNodes(graph.getSelectedNodes.value)
  graph.addSelectedNodes(nodes)
  return true
}

/** The graph looks for each new node's group among all that come with it. */
const PORTION = 50

/**
 * Shows exactly these nodes, in this order. Those that are there already stay the same objects; to hand them all to
 * the graph's own way would compare each with all others.
 */
export function setGraphNodes(graph: CanvasGraph, nodes: readonly GraphNode[]) {
  const added = nodes.filter(({ id }) => !graph.findNode(id))
  // while it snaps, the graph moves each new node onto its grid as it first draws it: these have their places
  const { snapToGrid } = graph
  const snaps = added.length > 0 && snapToGrid.value
  if (snaps) snapToGrid.value = false
  for (let start = 0; start < added.length; start += PORTION)
    graph.addNodes(added.slice(start, start + PORTION))
  const shown = nodes.map(({ id }) => graph.findNode(id)!)
  if (!sameItems(shown, graph.nodes.value)) graph.nodes.value = shown
  if (snaps) void nextTick(() => (snapToGrid.value = true)) // they are drawn by then
}

/** Shows exactly these edges, as `setGraphNodes` does for nodes. */
export function setGraphEdges(graph: CanvasGraph, edges: readonly GraphEdge[]) {
  const added = edges.filter(({ id }) => !graph.findEdge(id))
  if (added.length) graph.addEdges(added)
  const shown = edges.map(({ id }) => graph.findEdge(id)!)
  if (!sameItems(shown, graph.edges.value)) graph.edges.value = shown
}

const sameItems = (one: readonly object[], other: readonly object[]) =>
  one.length === other.length && one.every((item, index) => item === other[index])

import {
  useNodeId,
  useVueFlow,
  type Connection,
  type GraphEdge as LibraryEdge,
  type GraphNode as LibraryNode,
  type VueFlowStore,
} from '@vue-flow/core'
import type { Ref } from 'vue'
import type { NodeData } from '#renderer/canvas/nodes/node-data'

/** A node on the open canvas: what its file holds, and its place and state on the screen. */
export type GraphNode = LibraryNode<NodeData>
export type GraphEdge = LibraryEdge
/** Two ports that are, or may become, joined. */
export type GraphConnection = Connection

/**
 * One open canvas in memory: its nodes, edges and viewport, and what can be done to them. A node keeps its object
 * for as long as it is on the canvas: ask `findNode` again and compare, to see whether it is still the same one.
 */
export type CanvasGraph = Omit<VueFlowStore, 'nodes' | 'findNode' | 'getSelectedNodes'> & {
  nodes: Ref<GraphNode[]>
  findNode: (id: string | null | undefined) => GraphNode | undefined
  getSelectedNodes: Readonly<Ref<GraphNode[]>>
}

/** The graph of a new canvas view, which lives as long as the calling component. */
export const createCanvasGraph = (id: string): CanvasGraph => useVueFlow(id)

/** The graph around the calling component. */
export const useCanvasGraph = (): CanvasGraph => useVueFlow()

/** The node whose body the calling component belongs to; empty outside of one. */
export const useGraphNodeId = (): string => useNodeId()

export function selectOnly(graph: CanvasGraph, nodes: GraphNode[]) {
  graph.removeSelectedNodes(graph.getSelectedNodes.value)
  graph.addSelectedNodes(nodes)
}

import { sameJson } from '#contracts/json'
import type { CanvasDocument, CanvasNode } from '#creative-core/canvas-document'
import { setGraphNodes, type CanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import {
  copyData,
  restoreData,
  restoreRecord,
  storedEdge,
  storedNode,
} from '#renderer/canvas/core/graph/stored-records'

/** Puts exactly this canvas on the screen. Nodes that are there already stay the same objects, and so do their bodies. */
export function showCanvas(graph: CanvasGraph, { nodes, edges }: CanvasDocument) {
  setGraphNodes(
    graph,
    nodes.map(node => showNode(storedNode(node), graph.findNode(node.id))),
  )
  graph.setEdges(edges.map(edge => copyData(storedEdge(edge))))
}

function showNode(stored: CanvasNode, live?: GraphNode) {
  if (!live) return copyData(stored) as object as GraphNode
  restoreRecord('node', live, stored)
  if (!sameJson(live.data, stored.data)) restoreData(live.data, stored.data ?? {})
  return live
}

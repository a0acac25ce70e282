import { watch } from 'vue'
import type { CanvasGraph, GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { NodeOutputs } from '#renderer/canvas/core/node/node-data'
import { findPort } from '#renderer/canvas/core/ports/node-ports'
import type { NodePort } from '#renderer/canvas/core/ports/typed-values'
import { updatePortPlaces } from './port-places.ts'

/**
 * Keeps in a node's record what its body declares: wires, files and agents read it there. Wires to ports that go
 * leave with them. Nothing changes while the body declares nothing.
 */
export function useDeclaredPorts(
  graph: CanvasGraph,
  node: GraphNode,
  declared: () => { handles?: NodePort[]; outputs?: NodeOutputs },
) {
  watch(
    () => JSON.stringify(declared().handles),
    (ports, before) => {
      const differ = JSON.stringify(node.data.handles) !== ports
      if (ports && differ) node.data.handles = JSON.parse(ports)
      if (!ports || !(before || differ)) return
      // a body that has just been built may yet add the ports that it had when the canvas was saved
      if (before) graph.removeEdges(graph.edges.value.filter(edge => hasLostPort(node, edge)))
      updatePortPlaces(graph, node.id)
    },
    { immediate: true },
  )
  watch(
    () => {
      const { outputs } = declared()
      return outputs !== node.data.outputs && outputs
    },
    outputs => {
      if (outputs) node.data.outputs = outputs
    },
    { immediate: true },
  )
}

const hasLostPort = (node: GraphNode, { source, sourceHandle, target, targetHandle }: GraphEdge) =>
  (source === node.id && !findPort(node, 'source', sourceHandle)) ||
  (target === node.id && !findPort(node, 'target', targetHandle))

import type { CanvasGraph, GraphConnection } from '#renderer/canvas/graph/canvas-graph'
import { nodeEventsOf } from '#renderer/canvas/node-kit/node-events'
import { findPort } from './node-ports.ts'
import { isDataTypeCompatible } from './typed-values.ts'

/**
 * Whether two ports may be joined: an output and an input of different nodes, of types that fit, if the node that
 * receives agrees. Everything that connects nodes asks here: a drawn wire, a menu, an agent.
 */
export function isValidCanvasConnection(graph: CanvasGraph, connection: GraphConnection) {
  const sourceNode = graph.findNode(connection.source)
  const targetNode = graph.findNode(connection.target)
  if (!sourceNode || !targetNode || sourceNode === targetNode) return false
  const output = findPort(sourceNode, 'source', connection.sourceHandle)
  const input = findPort(targetNode, 'target', connection.targetHandle)
  if (!output || !input || !isDataTypeCompatible(output.dataType, input.dataType)) return false
  try {
    const context = { sourceNode, targetNode, nodes: graph.nodes.value, edges: graph.edges.value }
    return nodeEventsOf(graph, targetNode.id).emit('canConnect', connection, context)
  } catch (error) {
    console.error('节点连接校验失败', error)
    return false
  }
}

/** Joins two ports; false when the rules forbid it. Ports that are joined already stay so. */
export function connectPorts(graph: CanvasGraph, connection: GraphConnection) {
  if (!isValidCanvasConnection(graph, connection)) return false
  const ends = ['source', 'target', 'sourceHandle', 'targetHandle'] as const
  const joined = graph.edges.value.some(edge => ends.every(end => edge[end] === connection[end]))
  if (!joined) graph.addEdges([{ ...connection, id: crypto.randomUUID() }])
  return true
}

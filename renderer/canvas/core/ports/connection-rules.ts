import type {
  CanvasGraph,
  GraphConnection,
  GraphEdge,
  GraphNode,
} from '#renderer/canvas/core/graph/canvas-graph'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { findPort, nodePorts } from './node-ports.ts'
import { isDataTypeCompatible } from './typed-values.ts'

/**
 * Whether two ports may be joined: an output and an input of different nodes, of types that fit, if the node that
 * receives agrees. Everything that connects nodes asks here: a drawn wire, a menu, an agent.
 */
export function isValidCanvasConnection(
  graph: CanvasGraph,
  connection: GraphConnection,
  edges = graph.edges.value,
) {
  const sourceNode = graph.findNode(connection.source)
  const targetNode = graph.findNode(connection.target)
  if (!sourceNode || !targetNode || sourceNode === targetNode) return false
  const output = findPort(sourceNode, 'source', connection.sourceHandle)
  const input = findPort(targetNode, 'target', connection.targetHandle)
  if (!output || !input || !isDataTypeCompatible(output.dataType, input.dataType)) return false
  try {
    const context = { sourceNode, targetNode, nodes: graph.nodes.value, edges }
    return nodeEventsOf(graph, targetNode.id).emit('canConnect', connection, context)
  } catch (error) {
    console.error('节点连接校验失败', error)
    return false
  }
}

/** Joins two ports; false when the rules forbid it. Ports that are joined already stay so. */
export function connectPorts(graph: CanvasGraph, connection: GraphConnection) {
  if (!isValidCanvasConnection(graph, connection)) return false
  if (isJoined(graph.edges.value, connection)) return true
  graph.addEdges([{ ...connection, id: crypto.randomUUID() }])
  nodeEventsOf(graph, connection.target).emit('connect', connection)
  return true
}

const ends = ['source', 'target', 'sourceHandle', 'targetHandle'] as const
/** The edge that joins these very ports. */
export const findJoint = <Edge extends GraphConnection>(
  edges: readonly Edge[],
  connection: GraphConnection,
) => edges.find(edge => ends.every(end => edge[end] === connection[end]))
const isJoined = (edges: readonly GraphConnection[], connection: GraphConnection) =>
  findJoint(edges, connection) !== undefined

/** The ways to join two nodes by ports whose types fit, in the order of their ports. */
export const possibleConnections = (source: GraphNode, target: GraphNode, inputId?: string) =>
  nodePorts(source, 'source').flatMap(output =>
    nodePorts(target, 'target')
      .filter(({ id, dataType }) => id === (inputId ?? id) && isDataTypeCompatible(output.dataType, dataType))
      .map((input): GraphConnection => ({
        source: source.id,
        sourceHandle: output.id,
        target: target.id,
        targetHandle: input.id,
      })),
  )

/**
 * New wires that join every source to the target, or to one input of it; none for those that are joined already.
 * Nothing when they can't all be joined.
 */
export function planConnections(
  graph: CanvasGraph,
  sources: readonly GraphNode[],
  target: GraphNode,
  inputId?: string,
) {
  const refused = (node: GraphNode) => node.connectable === false || graph.findNode(node.id) !== node
  if (!sources.length || sources.includes(target) || [target, ...sources].some(refused)) return
  const choices = sources.map(source => {
    const ways = possibleConnections(source, target, inputId)
    const joined = ways.some(way => isJoined(graph.edges.value, way))
    return { joined, ways: ways.filter(way => isValidCanvasConnection(graph, way)) }
  })
  if (!choices.every(({ joined, ways }) => joined || ways.length)) return

  // an input may take only so many wires, so an earlier choice can leave none for a later source
  const open = choices.filter(({ joined }) => !joined)
  const complete = (planned: GraphConnection[]): GraphConnection[] | undefined => {
    const next = open[planned.length]
    if (!next) return planned
    const edges = [...graph.edges.value, ...(planned as GraphEdge[])]
    for (const way of next.ways) {
      const plan = isValidCanvasConnection(graph, way, edges) && complete([...planned, way])
      if (plan) return plan
    }
  }
  return complete([])
}

import { computed } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasGraph, GraphEdge, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { findPort } from './node-ports.ts'
import { isDataTypeCompatible, isTypedValue, type NodePort, type TypedValue } from './typed-values.ts'

/** What arrives at an input; without a value while the source has made nothing yet. */
export type TargetInputValue = (TypedValue | { dataType: NodePort['dataType']; value?: undefined }) & {
  source: string
  sourceHandle: string
}

type FlowNode = Pick<GraphNode, 'id' | 'data'>
type FindNode = (id: string) => FlowNode | undefined
type Source = { node: FlowNode; port: NodePort }

/** Reads what nodes pass to each other. In a component or an effect, the answers are followed. */
export function nodeDataFlow(graph: CanvasGraph) {
  const edgesInto = (nodeId: string) => edgesByTarget(graph).value.get(nodeId) ?? []
  return {
    getTargetSources: (nodeId: string, portId: string) =>
      targetSources(nodeId, portId, graph.findNode, edgesInto(nodeId)),
    getTargetValues: (nodeId: string, portId: string) =>
      targetInputValues(nodeId, portId, graph.findNode, edgesInto(nodeId)),
    getSourceValue(nodeId: string, portId: string) {
      const node = graph.findNode(nodeId)
      const port = findPort(node, 'source', portId)
      return node && port && sourceValue({ node, port })
    },
    /** Whether what one node makes reaches the other, be it through more nodes. */
    feeds(source: string, nodeId: string) {
      const reached = new Set([nodeId])
      for (const id of reached) for (const edge of edgesInto(id)) reached.add(edge.source)
      return source !== nodeId && reached.has(source)
    },
  }
}

/** Grouped once for each change of the edges, for all who read. */
const edgesByTarget = perCanvas('targetEdges', ({ edges }) =>
  computed(() => Map.groupBy(edges.value, edge => edge.target)),
)

/**
 * What arrives at a port, read from any nodes, such as copies that aren't on the canvas yet, and the edges that end
 * at this one.
 */
export function targetInputValues(
  nodeId: string,
  portId: string,
  findNode: FindNode,
  edges: readonly GraphEdge[],
): TargetInputValue[] {
  const input = findPort(findNode(nodeId), 'target', portId)
  return targetSources(nodeId, portId, findNode, edges).flatMap((source): TargetInputValue[] => {
    const from = { source: source.node.id, sourceHandle: source.port.id }
    const output = sourceValue(source)
    if (!output) return [{ dataType: source.port.dataType, ...from }]
    return isDataTypeCompatible(output.dataType, input!.dataType) ? [{ ...output, ...from }] : []
  })
}

function targetSources(
  nodeId: string,
  portId: string,
  findNode: FindNode,
  edges: readonly GraphEdge[],
): Source[] {
  const input = findPort(findNode(nodeId), 'target', portId)
  if (!input) return []
  return edges
    .filter(edge => edge.target === nodeId && edge.targetHandle === portId)
    .flatMap(edge => {
      const node = findNode(edge.source)
      const port = findPort(node, 'source', edge.sourceHandle)
      return node && port && isDataTypeCompatible(port.dataType, input.dataType) ? [{ node, port }] : []
    })
}

function sourceValue({ node, port }: Source): TypedValue | undefined {
  const { outputs } = node.data
  const output: unknown = outputs?.[port.id] // read before anything else, so that one that comes later is noticed
  if (output === undefined || !Object.hasOwn(outputs!, port.id)) return
  if (isTypedValue(output) && isDataTypeCompatible(output.dataType, port.dataType)) return output
  throw failure(msg`节点 ${node.id} 的输出端口 ${port.id} 值不符合类型声明`)
}

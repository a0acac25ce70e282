import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { edgeSummary } from '#renderer/canvas/app/agent/reading/node-summaries'
import type { GraphEdge } from '#renderer/canvas/core/graph/canvas-graph'
import {
  connectPorts,
  findJoint,
  isValidCanvasConnection,
} from '#renderer/canvas/core/ports/connection-rules'
import { nodeAnswer, requireNodes, type Operations } from './operation.ts'

export const edgeOperations: Operations<'connectNodes' | 'deleteEdges'> = {
  connectNodes: {
    oneStep: true,
    run({ graph }, { connections }) {
      // an input may take only so many wires: each is judged with those before it
      const edges = [...graph.edges.value]
      const added = connections.filter(connection => {
        const { source, target } = connection
        const ends = requireNodes(graph, [source, target])
        if (!graph.nodesConnectable.value || ends.some(({ connectable }) => connectable === false))
          throw failure(msg`节点不允许连接：${source} -> ${target}`, 409)
        if (findJoint(edges, connection)) return false
        if (!isValidCanvasConnection(graph, connection, edges))
          throw failure(msg`连接无效：${source} -> ${target}，请检查端口方向、数据类型以及目标节点的连接规则`)
        return edges.push(connection as GraphEdge)
      })
      for (const connection of added) connectPorts(graph, connection)
      return { edges: connections.map(connection => edgeSummary(findJoint(graph.edges.value, connection)!)) }
    },
  },

  deleteEdges: {
    oneStep: true,
    run({ graph }, args) {
      const edgeIds = [...new Set(args.edgeIds)]
      const ends = edgeIds.flatMap(id => {
        const edge = graph.findEdge(id)
        if (!edge) throw failure(msg`连线不存在：${id}`, 404)
        if (edge.deletable === false) throw failure(msg`连线不允许删除：${id}`, 409)
        return [edge.source, edge.target]
      })
      const nodes = requireNodes(graph, ends).map(node => nodeAnswer(graph, node))
      graph.removeEdges(edgeIds)
      return { edgeIds, nodes }
    },
  },
}

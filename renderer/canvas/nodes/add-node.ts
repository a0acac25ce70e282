import { ElMessage } from 'element-plus'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasCommand, CanvasMenu } from '#renderer/canvas/commands/canvas-command'
import { selectOnly, type CanvasGraph, type GraphNode } from '#renderer/canvas/graph/canvas-graph'
import { showNodes } from '#renderer/canvas/placing/show-nodes'
import { connectPorts } from '#renderer/canvas/ports/connection-rules'
import { isDataTypeCompatible } from '#renderer/canvas/ports/typed-values'
import { translateUi } from '#renderer/shell'
import type { NodeKind } from './node-kinds.ts'

type Wire = NonNullable<CanvasMenu['wire']>

/** Puts a new node of a kind on the canvas, joined to the wire that was drawn for it, and selects it. */
export const addNodeCommand = (kind: NodeKind, position: CanvasPoint, wire?: Wire): CanvasCommand => ({
  id: `add:${kind.type}`,
  label: kind.label,
  async run({ graph, history }) {
    const id = crypto.randomUUID()
    await history.batch(() => {
      const data = {
        label: nextNumberedLabel(graph.nodes.value, translateUi(kind.name)),
        handles: kind.ports,
      }
      graph.addNodes({ id, type: kind.type, position, data })
      const node = graph.findNode(id)!
      if (wire && !joinWire(graph, wire, node, kind))
        ElMessage.warning({ message: translateUi('节点已创建，但没有兼容的端口可连接'), offset: 64 })
      selectOnly(graph, [node])
    })
    await showNodes(graph, [id], { gently: true })
  },
})

/** The ports by which a new node could take the wire. */
export const portsForWire = ({ ports }: NodeKind, { port }: Wire) =>
  ports.filter(({ type, dataType }) => type !== port.type && isDataTypeCompatible(dataType, port.dataType))

function joinWire(graph: CanvasGraph, wire: Wire, node: GraphNode, kind: NodeKind) {
  const drawn = { node: wire.nodeId, port: wire.port.id }
  return portsForWire(kind, wire).some(({ id }) => {
    const added = { node: node.id, port: id }
    const [from, to] = wire.port.type === 'source' ? [drawn, added] : [added, drawn]
    const ports = { sourceHandle: from.port, targetHandle: to.port }
    return connectPorts(graph, { source: from.node, target: to.node, ...ports })
  })
}

/** One more than the highest number at the end of any node's name. */
export function nextNumberedLabel(nodes: readonly Pick<GraphNode, 'data'>[], base: string) {
  const numbers = nodes.map(({ data }) => Number(/ (\d+)$/.exec(String(data.label))?.[1] ?? 0))
  return `${base} ${Math.max(0, ...numbers) + 1}`
}

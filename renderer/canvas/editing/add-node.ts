import { ElMessage } from 'element-plus'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasCommand, CanvasMenu } from '#renderer/canvas/core/commands/canvas-command'
import { selectOnly, type CanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { NodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { connectPorts, planConnections } from '#renderer/canvas/core/ports/connection-rules'
import { nodePorts } from '#renderer/canvas/core/ports/node-ports'
import { isDataTypeCompatible } from '#renderer/canvas/core/ports/typed-values'
import { nodeSelector, showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { translateUi } from '#renderer/i18n'
import { awaitField } from '#renderer/keys'

type Wire = NonNullable<CanvasMenu['wire']>
/** What a new node is to be joined to. */
type Joins = Pick<CanvasMenu, 'wire' | 'sources'>

/** Puts a new node of a kind on the canvas, joined to what was drawn for it, and selects it. */
export const addNodeCommand = (
  kind: NodeKind,
  position: CanvasPoint,
  { wire, sources }: Joins = {},
): CanvasCommand => ({
  id: `add:${kind.type}`,
  label: kind.label,
  async run({ graph, history }) {
    const added = await history.batch(() => {
      const node = addNode(
        graph,
        kind,
        position,
        nextNumberedLabel(graph.nodes.value, translateUi(kind.name)),
      )
      if (sources && !joinAll(graph, sources, node)) {
        graph.removeNodes([node])
        warn('该节点的接收规则不允许整组选中节点连接')
        return
      }
      if (wire && !joinWire(graph, wire, node, kind)) warn('节点已创建，但没有兼容的端口可连接')
      selectOnly(graph, [node])
      if (kind.writes) awaitField(nodeSelector(node.id))
      return node
    })
    if (added) await showNodes(graph, [added.id], { gently: true })
  },
})
const warn = (text: string) => ElMessage.warning(translateUi(text))

/** Only puts it there: selection and view stay as they are. */
export function addNode(graph: CanvasGraph, { type, ports }: NodeKind, position: CanvasPoint, label: string) {
  const id = crypto.randomUUID()
  graph.addNodes({ id, type, position, data: { label, handles: ports } })
  return graph.findNode(id)!
}

/** Whether the kind has ports for all that a new node is to be joined to. */
export const canJoin = (graph: CanvasGraph, kind: NodeKind, { wire, sources = [] }: Joins) =>
  (!wire || portsForWire(kind, wire).length > 0) &&
  sources.every(id =>
    nodePorts(graph.findNode(id), 'source').some(port => portsForWire(kind, { port }).length > 0),
  )

/** The ports by which a new node could take the wire. */
const portsForWire = ({ ports }: NodeKind, { port }: Pick<Wire, 'port'>) =>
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

/** All of them, or none. */
function joinAll(graph: CanvasGraph, sources: readonly string[], node: GraphNode) {
  const found = sources.map(graph.findNode).filter(source => source !== undefined)
  const plan = planConnections(graph, found, node)
  plan?.forEach(way => connectPorts(graph, way))
  return plan !== undefined
}

/** One more than the highest number at the end of any node's name. */
export function nextNumberedLabel(nodes: readonly Pick<GraphNode, 'data'>[], base: string) {
  const numbers = nodes.map(({ data }) => Number(/ (\d+)$/.exec(String(data.label))?.[1] ?? 0))
  return `${base} ${Math.max(0, ...numbers) + 1}`
}

import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import type { CanvasPoint } from '#creative-core/canvas-document'
import { selectOnly, useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { boxInGroup } from '#renderer/canvas/core/groups/group-frames'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { connectPorts, possibleConnections } from '#renderer/canvas/core/ports/connection-rules'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { translateUi } from '#renderer/i18n'
import { awaitField, isWriting } from '#renderer/keys'
import { canJoin, nextNumberedLabel } from './add-node.ts'
import { freePlace } from './placing/free-place.ts'
import { isEditingBeside } from './placing/open-editors.ts'
import { placeBeside } from './placing/place-beside.ts'
import { nodeSelector, showNodes } from './placing/show-nodes.ts'

const GAP = 120

export type UpstreamNode = {
  data?: JsonRecord
  /** How wide it will be drawn. */
  width?: number
  id?: string
}

/** Makes nodes that are joined to another one from the start, each as one step to undo. */
export function useLinkedNodes() {
  const graph = useCanvasGraph()
  const batch = useCanvasService('batchCanvasHistory')

  /** Beside a node and in its group, with the ports of its kind, so that wires can be drawn at once. */
  function add(beside: GraphNode, type: string, position: CanvasPoint, id: string, data: JsonRecord) {
    const handles = findNodeKind(type)?.ports
    graph.addNodes({ id, type, position, parentNode: beside.parentNode, data: { handles, ...data } })
    const node = graph.findNode(id)
    if (!node) throw failure('画布尚未就绪', 409)
    return node
  }
  const siblingsOf = (node: GraphNode) =>
    graph.nodes.value.filter(({ parentNode, hidden }) => parentNode === node.parentNode && !hidden)
  const join = (source: GraphNode, target: GraphNode) =>
    possibleConnections(source, target).some(way => connectPorts(graph, way))

  return {
    /** Whether a new node of this type could take anything that the node gives. */
    canLink: ({ id }: GraphNode, type: string) =>
      canAddNode(type) && canJoin(graph, findNodeKind(type)!, { sources: [id] }),
    /** To the right, taking what the node gives, above or below whatever is in the way. */
    async createLinked(source: GraphNode, type: string, data: JsonRecord = {}) {
      // what it is to continue may have taken minutes to make
      const isEditing = isEditingBeside(graph, source.id) || isWriting()
      const made = await batch(() => {
        const { name = '节点', size = { width: 350, height: 350 } } = findNodeKind(type) ?? {}
        const label = nextNumberedLabel(graph.nodes.value, translateUi(name))
        const beside = { x: source.position.x + (source.dimensions.width || 600) + GAP, y: source.position.y }
        const position = freePlace(beside, size, siblingsOf(source).map(boxInGroup), ['y'])
        const node = add(source, type, position, crypto.randomUUID(), { label, ...data })
        join(source, node)
        if (isEditing) return node
        selectOnly(graph, [node])
        if (findNodeKind(type)?.writes) awaitField(nodeSelector(node.id))
        return node
      })
      if (!isEditing) void showNodes(graph, [made.id], { gently: true })
      return made
    },
    /** To the left, giving to the node, and below what was put there before. */
    createUpstream: (
      target: GraphNode,
      type: string,
      { data = {}, width = 350, id = crypto.randomUUID() }: UpstreamNode = {},
    ) =>
      batch(() => {
        const taken = siblingsOf(target).map(boxInGroup)
        const position = placeBeside(boxInGroup(target), { width, height: 200 }, taken, {
          side: 'left',
          gap: GAP,
        })
        const node = add(target, type, position, id, data)
        join(node, target)
        return node
      }),
  }
}

import { failure } from '#contracts/errors'
import { nodeTextFile } from '#contracts/workspace/project-layout'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { nodePorts } from '#renderer/canvas/core/ports/node-ports'
import { isTypedValue } from '#renderer/canvas/core/ports/typed-values'
import type { SavableOutput } from '#renderer/canvas/core/services/canvas-services'
import { translateUi } from '#renderer/i18n'

/** What a node holds that can become a file of the asset library, in the order of its ports. */
export function savableOutputs(node: GraphNode): SavableOutput[] {
  const ownText = nodeTextFile(node.id)
  const hasOwnText = node.type === 'remote-textNode' && node.data.textPath === ownText
  return nodePorts(node, 'source').flatMap(({ id, label = id }): SavableOutput[] => {
    const output = node.data.outputs?.[id]
    if (!isTypedValue(output)) return []
    if (output.dataType !== 'STRING') return [{ label: translateUi(label), output }]
    if (!output.value.trim()) return []
    return [{ label: translateUi(label), output, sourcePath: hasOwnText ? ownText : undefined }]
  })
}

/** Lets the node's body store what it still holds back. */
export async function settleNode(graph: CanvasGraph, node: GraphNode) {
  await nodeEventsOf(graph, node.id).emit('save')
  if (graph.findNode(node.id) !== node) throw failure('节点已切换，请重新操作', 409)
}

/** What the asset library's dialog is opened with. */
export async function offerOutputs(graph: CanvasGraph, node: GraphNode) {
  await settleNode(graph, node)
  return { name: node.data.label || translateUi('未命名节点'), outputs: savableOutputs(node) }
}

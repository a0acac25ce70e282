import { failure } from '#contracts/errors'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import { promptReferenceItems, tiedPrompt } from '#renderer/canvas/core/ports/prompt-references'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { nodeBox, occupiedBoxes, placeBeside } from '#renderer/canvas/editing/placing/place-beside'
import { ratioValue, type OutputChoice } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import type { Picture } from './picture.ts'
import { derivedLabel, pictureNodeSize, readSourceSize } from './source-picture.ts'

/** How a picture is to be made from another. An empty text leaves the choice to the new node. */
export type DerivedImageRequest = OutputChoice & {
  /** Follows the source's name. */
  label: string
  prompt: string
  /** Its key. */
  model: string
  layerDecomposition?: true
  format?: string
  background?: string
  quality?: string
}

const TYPE = 'remote-imageGenerationNode'

/** Puts a generating node beside the picture, joined to it and filled in, as one undo step. It orders nothing. */
export async function addDerivedGeneration(picture: Picture, work: CanvasWork, request: DerivedImageRequest) {
  const { graph, node } = picture
  if (!canAddNode(TYPE)) throw failure('请先启用图片生成节点插件', 409)
  const source = pictureNodeSize(await readSourceSize(picture.files(), picture.image()!, work))
  const planned = pictureNodeSize({ width: ratioValue(request.ratio) ?? 0, height: 1 })
  const size = { ...planned, width: Math.max(320, planned.width) }
  const output = { source: node.id, sourceHandle: 'image' }
  const data = {
    ...request,
    ...tiedPrompt(request.prompt, promptReferenceItems([{ ...output, dataType: 'IMAGE' }])),
    handles: findNodeKind(TYPE)!.ports,
    label: derivedLabel(node, request.label),
    mediaExportSize: size,
  }
  return picture.batch(() => {
    work.check()
    const nodeId = crypto.randomUUID() as string
    const beside = { ...nodeBox(node), width: Math.max(node.dimensions.width, source.width) }
    graph.addNodes({
      id: nodeId,
      type: TYPE,
      position: placeBeside(beside, size, occupiedBoxes(graph)),
      data,
    })
    connectPorts(graph, { ...output, target: nodeId, targetHandle: 'in' })
    return { nodeId, edgeId: graph.edges.value.find(({ target }) => target === nodeId)?.id }
  })
}

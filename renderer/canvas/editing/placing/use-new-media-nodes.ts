import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasWork, type CanvasWorkOptions } from '#renderer/canvas/core/services/canvas-work'
import { newNodeAssetPath, nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import { findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import type { NodePort } from '#renderer/canvas/core/ports/typed-values'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import type { Size } from '#renderer/canvas/core/graph/box'
import { nodeBox, occupiedBoxes, placeBeside, type PlaceOptions } from './place-beside.ts'
import { showNodes } from './show-nodes.ts'

export type NewMediaNode = {
  /** Its name gives the ending of the stored file, its type the kind of node. */
  file: File
  label: string
  /** As the node will be drawn. */
  size: Size
  beside: GraphNode
  place?: PlaceOptions
  /** More of the node's data. */
  data?: JsonRecord
  /** The source's output that a wire leads from. */
  connectFrom?: NodePort['id']
  /** What else must stay as it is until the node is there. */
  work?: CanvasWorkOptions
}

/**
 * Makes image, video and audio nodes out of bytes: the file goes into the new node's folder, then the node appears
 * beside its source, as one undo step. When it fails, nothing is left behind.
 */
export function useNewMediaNodes() {
  const graph = useCanvasGraph()
  const beginWork = useCanvasWork()
  const batch = useCanvasService('batchCanvasHistory')
  const workspaceFiles = useCanvasService('workspaceFiles')

  return async ({ file, label, size, beside, place, data, connectFrom, work: watched }: NewMediaNode) => {
    if (!batch || !workspaceFiles) throw failure('画布尚未就绪', 409)
    const kind = /^(image|video|audio)\//.exec(file.type)?.[1]
    if (!kind) throw failure('素材类型与节点不匹配')
    const work = beginWork({ ...watched, nodes: [beside, ...(watched?.nodes ?? [])] })
    const files = workspaceFiles()
    const id = crypto.randomUUID()
    const type = `remote-${kind}Node`
    const handles = findNodeKind(type)?.ports
    const url = newNodeAssetPath(id, file.name)
    const output = { dataType: kind.toUpperCase(), value: { url, mimeType: file.type } }
    try {
      await work.step(files.write(url, file, true, work.signal))
      await batch(() => {
        work.check()
        graph.addNodes({
          id,
          type,
          position: placeBeside(nodeBox(beside), size, occupiedBoxes(graph), place),
          data: { handles, ...data, label, mediaExportSize: size, outputs: { [kind]: output } },
        })
        if (connectFrom)
          connectPorts(graph, {
            source: beside.id,
            sourceHandle: connectFrom,
            target: id,
            targetHandle: 'in',
          })
      })
    } catch (error) {
      if (!graph.findNode(id)) await files.remove(nodeAssetFolder(id), true).catch(() => undefined) // perhaps never made
      throw error
    }
    await showNodes(graph, [id])
    return id
  }
}

import { failure } from '#contracts/errors'
import type { JsonRecord } from '#contracts/json'
import { mediaKindOf } from '#contracts/media/file-extensions'
import type { Box, Size } from '#renderer/canvas/core/graph/box'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { frameAround } from '#renderer/canvas/core/groups/group-frames'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import { newNodeAssetPath, nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import type { PathRevision, WorkspaceFileClient } from '#renderer/files'
import { showErrorToast } from '#renderer/kit'
import { newGroup } from './groups/group-nodes.ts'
import { nodeBox, occupiedBoxes, placeBeside, type PlaceOptions } from './placing/place-beside.ts'

export type NewMedia = {
  /** Its name gives the ending of the stored file, its type the kind of node. */
  file: File
  /** More files for the node's folder. */
  companions?: File[]
  label: string
  /** As the node will be drawn. */
  size: Size
  /** More of the node's data, or what makes it from where the file and its companions are stored. */
  data?: JsonRecord | ((stored: PathRevision[]) => JsonRecord)
}

export type NewMediaBlock = {
  /** Each is stored before the next is asked for, so that only one is in memory. */
  media: Iterable<NewMedia> | AsyncIterable<NewMedia>
  beside: GraphNode
  place?: PlaceOptions
  /** How many in each row; one when absent. */
  columns?: number
  /** The name of a new group around them. */
  group?: string
  /** The output of the node beside them that a wire leads from to each. */
  connectFrom?: string
  /** Its input that a wire leads into from each. */
  connectInto?: string
  /** Told when files of a block that failed can't be removed. A translation key. */
  untidy?: string
}

const GAP = 40

/**
 * Makes image, video and audio nodes out of bytes: each file goes into its new node's folder, then all nodes appear
 * together beside their source, as one undo step. When it fails, nothing is left behind.
 */
export function useNewMediaBlock() {
  const graph = useCanvasGraph()
  const batch = useCanvasService('batchCanvasHistory')
  const workspaceFiles = useCanvasService('workspaceFiles')

  function add(
    nodes: StoredNode[],
    { beside, place, columns = 1, group, connectFrom, connectInto }: NewMediaBlock,
  ) {
    const { cells, whole } = layOut(
      nodes.map(({ data }) => data.mediaExportSize),
      columns,
    )
    const frame = group === undefined ? whole : frameAround(whole)
    const at = placeBeside(nodeBox(beside), frame, occupiedBoxes(graph), place)
    const around = group === undefined ? undefined : newGroup({ ...frame, ...at }, group)
    const origin = around ? { x: -frame.x, y: -frame.y } : at
    if (around) {
      const mediaExportSize = { width: frame.width, height: frame.height }
      graph.addNodes({ ...around, data: { ...around.data, mediaExportSize } })
    }
    graph.addNodes(
      nodes.map(({ id, type, data }, index) => ({
        id,
        type,
        data,
        position: { x: origin.x + cells[index]!.x, y: origin.y + cells[index]!.y },
        ...(around && { parentNode: around.id, expandParent: false }),
      })),
    )
    for (const { id, kind } of nodes) {
      if (connectFrom)
        connectPorts(graph, { source: beside.id, sourceHandle: connectFrom, target: id, targetHandle: 'in' })
      if (connectInto)
        connectPorts(graph, { source: id, sourceHandle: kind, target: beside.id, targetHandle: connectInto })
    }
    return around?.id
  }

  return async (work: CanvasWork, block: NewMediaBlock) => {
    const files = workspaceFiles()
    const nodeIds: string[] = []
    const nodes: StoredNode[] = []
    try {
      for await (const media of block.media) {
        work.check()
        const kind = kindOf(media.file)
        nodeIds.push(crypto.randomUUID())
        nodes.push(await store(files, work, nodeIds.at(-1)!, kind, media))
      }
      const groupId = await batch(() => {
        work.check()
        return add(nodes, block)
      })
      return { nodeIds, groupId, paths: nodes.map(({ path }) => path) }
    } catch (error) {
      const unused = nodeIds.filter(id => !graph.findNode(id))
      await Promise.all(unused.map(id => removeFolder(files, id, block.untidy)))
      throw error
    }
  }
}

type StoredNode = Awaited<ReturnType<typeof store>>

function kindOf({ type }: File) {
  const kind = mediaKindOf(type)
  if (!kind) throw failure('素材类型与节点不匹配')
  if (kind === 'image' && !canAddNode('remote-imageNode')) throw failure('请先启用图片节点插件', 409)
  return kind
}

async function store(
  files: WorkspaceFileClient,
  work: CanvasWork,
  id: string,
  kind: string,
  media: NewMedia,
) {
  const { file, companions = [], label, size, data } = media
  const stored: PathRevision[] = []
  for (const each of [file, ...companions]) {
    const path = newNodeAssetPath(id, each.name)
    // never broken off: a file that arrived after its folder was removed would stay
    const { revision } = await work.step(files.write(path, each, true))
    stored.push({ path, revision })
  }
  const { path } = stored[0]!
  const type = `remote-${kind}Node`
  const outputs = { [kind]: { dataType: kind.toUpperCase(), value: { url: path, mimeType: file.type } } }
  const more = typeof data === 'function' ? data(stored) : data
  const handles = findNodeKind(type)?.ports
  return { id, type, kind, path, data: { handles, ...more, label, mediaExportSize: size, outputs } }
}

/** In rows, all cells as large as the largest node. */
function layOut(sizes: readonly Size[], columns: number) {
  const width = Math.max(...sizes.map(size => size.width)) + GAP
  const height = Math.max(...sizes.map(size => size.height)) + GAP
  const rows = Math.ceil(sizes.length / columns)
  const cells = sizes.map((_, index) => ({
    x: (index % columns) * width,
    y: Math.floor(index / columns) * height,
  }))
  const whole: Box = { x: 0, y: 0, width: columns * width - GAP, height: rows * height - GAP }
  return { cells, whole }
}

const removeFolder = (files: WorkspaceFileClient, nodeId: string, untidy?: string) =>
  files.discard(nodeAssetFolder(nodeId), true).catch(error => {
    if (untidy && error.code !== 'ENOENT' && !error.scopeChanged) showErrorToast(failure(untidy), untidy)
  })

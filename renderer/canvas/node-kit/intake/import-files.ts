import { decodeText } from '#contracts/decode-text'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { NodeData } from '#renderer/canvas/core/node/node-data'
import { canAddNode, findNodeKind } from '#renderer/canvas/core/kinds/node-kinds'
import type { Size } from '#renderer/canvas/core/graph/box'
import { freePlace, placeInRows } from '#renderer/canvas/editing/placing/free-place'
import { nodeBox, occupiedBoxes, placeBeside } from '#renderer/canvas/editing/placing/place-beside'
import { placeInView } from '#renderer/canvas/editing/placing/place-in-view'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { connectPorts } from '#renderer/canvas/core/ports/connection-rules'
import { showErrorToast } from '#renderer/kit'
import { fitPlainText } from '#renderer/markdown'
import {
  assertShown,
  classifyMediaFile,
  TEXT_LIMIT,
  withTrueType,
  type MediaKind,
} from '#renderer/canvas/node-kit/media/media-kinds'
import { pictureSize } from '#renderer/canvas/node-kit/media/picture-size'
import { refuseCanvasFile } from './refuse-canvas-file.ts'
import { beginUploadProgress } from './upload-entries.ts'
import { videoSize } from '#renderer/canvas/node-kit/media/video-size'

/** What ports take of the files that people pick. */
export type ReferenceType = 'IMAGE' | 'VIDEO' | 'AUDIO'
export type ImportedNode = { id: string; kind: MediaKind }

type Checked = { file: File; kind: MediaKind; mimeType: string }
type Placing = (picked: Checked & { pixels?: Size }) => CanvasPoint

/** Below nodes that generate, where their prompt opens. */
const PROMPT_HEIGHT = 300

/**
 * Makes a node of each file from the user's computer. The nodes are there at once and store their files by
 * themselves, in view and selected: several can be arranged or grouped at once. A file that can't be taken is told of,
 * and the others still come. Without a place, they come into the middle of the view.
 */
export async function importFilesAsNodes(
  canvas: OpenCanvas,
  files: readonly File[],
  at?: CanvasPoint | ((first: Size) => CanvasPoint),
  /** The document that a text was copied from: its links lead from there. */
  origin?: string,
) {
  const { graph } = canvas
  const next = placeInRows(at ?? placeInView.bind(null, graph), files.length, occupiedBoxes(graph))
  const place: Placing = ({ kind, pixels }) => next(plannedSize(kind, pixels))
  const made = await importEach(canvas, files, place, origin)
  const ids = made.map(({ id }) => id)
  if (ids.length) void showNodes(graph, ids, { gently: true })
}

/** For those who don't aim: what is there stays visible. */
export const freeFrom =
  ({ graph }: OpenCanvas, at: CanvasPoint) =>
  (size: Size) =>
    freePlace(at, size, occupiedBoxes(graph))

/** Imports pictures, clips and sounds that a node is to use: they come to its left, each in a free place. */
export function importReferenceFiles(
  canvas: OpenCanvas,
  files: readonly File[],
  { target, accepts }: { target: GraphNode; accepts: readonly ReferenceType[] },
) {
  const taken = canvas.graph.nodes.value.map(node => {
    const box = nodeBox(node)
    return node.type.includes('Generation') ? { ...box, height: box.height + PROMPT_HEIGHT } : box
  })
  const place: Placing = ({ file, kind, pixels }) => {
    if (!(accepts as readonly string[]).includes(kind.toUpperCase()))
      throw failure(msg`${file.name}：这个节点不能用它作参考`)
    const size = plannedSize(kind, pixels)
    const position = placeBeside(nodeBox(target), size, taken, { side: 'left', clearance: 24 })
    taken.push({ ...position, ...size })
    return position
  }
  return importEach(canvas, files, place)
}

/** Wires new nodes into another one's input. */
export function connectReferences({ graph }: OpenCanvas, made: readonly ImportedNode[], target: string) {
  for (const { id, kind } of made)
    connectPorts(graph, { source: id, sourceHandle: kind, target, targetHandle: 'in' })
}

async function importEach(canvas: OpenCanvas, given: readonly File[], place: Placing, origin?: string) {
  const signal = canvas.signal()
  const files = await Promise.all(given.map(withTrueType))
  const made: ImportedNode[] = []
  // they are measured side by side: nodes then have their proportion from the first moment
  const sizes = files.map(sizeOf)
  for (const [index, file] of files.entries()) {
    try {
      await refuseCanvasFile(file)
      const picked = { ...check(file), pixels: await sizes[index] }
      const type = nodeTypeOf(picked.kind)
      const data: NodeData = { label: file.name, handles: findNodeKind(type)?.ports }
      if (picked.kind === 'text') {
        data.textSnapshot = asMarkdown(decodeText(await file.bytes()), picked.mimeType)
        if (origin) data.textSnapshotPath = origin
      }
      if (picked.pixels) data.mediaPixels = picked.pixels
      if (signal.aborted) break
      const position = place(picked)
      const id = crypto.randomUUID()
      if (picked.kind !== 'text') beginUploadProgress(id, file, picked.mimeType)
      canvas.graph.addNodes({ id, type, position, data })
      made.push({ id, kind: picked.kind })
    } catch (error) {
      if (signal.aborted) break
      showErrorToast(error, '文件导入失败')
    }
  }
  return made
}

function sizeOf(file: File) {
  const { kind } = classifyMediaFile(file)
  if (kind === 'image') return pictureSize(file)
  if (kind !== 'video') return undefined
  const address = URL.createObjectURL(file)
  return videoSize(address).finally(() => URL.revokeObjectURL(address))
}

/** Texts are markdown there. */
export const asMarkdown = (text: string, mimeType: string) =>
  mimeType === 'text/plain' ? fitPlainText(text) : text

export const nodeTypeOf = (kind: MediaKind) => `remote-${kind}Node`

function check(file: File): Checked {
  const { name, size } = file
  if (!size) throw failure(msg`${name}：文件不能为空`)
  const { kind, mimeType } = classifyMediaFile(file)
  assertShown(name, mimeType)
  if (!kind) throw failure(msg`${name}：该文件类型暂不支持导入画布`)
  if (!canAddNode(nodeTypeOf(kind))) throw failure(msg`${name}：请先安装并启用对应的基础节点`)
  if (kind === 'text' && size > TEXT_LIMIT) throw failure(msg`${name}：文本文件不能超过 10 MB`)
  return { file, kind, mimeType }
}

/** How much room a new node will take. */
export function plannedSize(kind: MediaKind, pixels?: Size): Size {
  if (kind === 'audio') return { width: 360, height: 160 }
  if (!pixels) return { width: 640, height: 400 }
  return { width: Math.min(1600, Math.max(200, (360 * pixels.width) / pixels.height)), height: 400 }
}

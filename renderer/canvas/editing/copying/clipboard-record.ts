import { failure } from '#contracts/errors'
import { isRecord } from '#contracts/json'
import { validCanvas, type CanvasEdge, type CanvasNode } from '#creative-core/canvas-document'
import { canvasFileReferences } from '#creative-core/canvas-references'

const PREFIX = 'quorvex:paste-node:'
const MARKER = new RegExp(`^${PREFIX}[\\da-f]{8}(-[\\da-f]{4}){3}-[\\da-f]{12}$`)

/** A text for the system's clipboard that stands for nodes copied just now. */
export const newNodeMarker = () => PREFIX + crypto.randomUUID()
export const isNodeMarker = (text: string) => MARKER.test(text)

/** What a stored record holds for a marker, if it may be pasted into the project of this directory. */
export function openClipboardRecord(stored: unknown, marker: string, directory: string) {
  if (!isRecord(stored) || stored.command !== marker) throw failure('节点剪贴数据已失效，请重新复制', 409)
  // early versions copied one node at a time
  const single = isRecord(stored.node)
    ? [{ ...stored.node, id: 'clipboardNode', position: { x: 0, y: 0 } }]
    : undefined
  const { nodes = single, edges = [] } = stored
  const canvas = { quorvexCanvas: true, nodes, edges, viewport: { x: 0, y: 0, zoom: 1 } }
  if (!validCanvas(canvas) || !canvas.nodes.length || !canvas.nodes.every(isWhole))
    throw failure('节点剪贴数据格式错误，请重新复制')
  if (stored.directory !== directory && usesProjectFiles(canvas.nodes))
    throw failure(
      stored.directory ? '此节点引用工作区文件，不能跨项目粘贴' : '节点剪贴数据缺少工作目录，请重新复制',
      409,
    )
  return { nodes: canvas.nodes, edges: canvas.edges as CanvasEdge[] }
}

const isWhole = ({ type, data, position }: CanvasNode) =>
  typeof type === 'string' &&
  type !== '' &&
  isRecord(data) &&
  isRecord(position) &&
  Number.isFinite(position.x) &&
  Number.isFinite(position.y)

/** A text node's own file doesn't count: its text travels with the copy. */
const usesProjectFiles = (nodes: readonly CanvasNode[]) =>
  canvasFileReferences(nodes).some(({ kind }) => kind !== 'text')

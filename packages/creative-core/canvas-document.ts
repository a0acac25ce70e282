import { isRecord, parseJson, type JsonRecord } from '#contracts/json'
import { brokenParents } from './canvas-groups.ts'
import type { CanvasDocument, CanvasEdge, CanvasNode, CanvasPoint, CanvasViewport } from './canvas-records.ts'

export type * from './canvas-records.ts'

/** What makes a JSON file a canvas. */
export function hasCanvasMarker(value: unknown): value is JsonRecord {
  return isRecord(value) && value.quorvexCanvas === true
}

/** Tells a canvas by its text, or by its first 4096 bytes. */
export function hasCanvasHeader(text: string) {
  return /^\s*\{/.test(text) && /"quorvexCanvas"\s*:\s*true\s*[,}]/.test(text)
}

/** A full and consistent canvas. Positions and the version are left to `normalizeCanvasDocument`. */
export function validCanvas(value: unknown): value is CanvasDocument {
  if (!hasCanvasMarker(value)) return false
  const nodeIds = distinctIds(value.nodes)
  const edgeIds = distinctIds(value.edges)
  return (
    nodeIds !== undefined &&
    edgeIds !== undefined &&
    edgesConnect(value.edges as CanvasEdge[], edgeIds, nodeIds) &&
    isValidCanvasViewport(value.viewport) &&
    brokenParents(value.nodes as CanvasNode[]).length === 0
  )
}

/** Checks a canvas and puts its marker and version first, where readers of a file's head find them. */
export function normalizeCanvasDocument(value: unknown): CanvasDocument {
  if (
    !hasCanvasMarker(value) ||
    !Array.isArray(value.nodes) ||
    !Array.isArray(value.edges) ||
    !isValidCanvasViewport(value.viewport) ||
    (value.schemaVersion !== undefined && value.schemaVersion !== 1)
  )
    throw new Error('画布文件格式无效或版本不受支持')
  const { nodes, edges } = value as CanvasDocument
  const nodeIds = distinctIds(nodes)
  const edgeIds = distinctIds(edges)
  if (!nodeIds || !edgeIds) throw new Error('画布元素编号无效或重复')
  if (!edgesConnect(edges, edgeIds, nodeIds)) throw new Error('画布连线引用无效或重复')
  if (!nodes.every(node => isPoint(node.position))) throw new Error('画布位置或连线格式无效')

  const others = Object.entries(value).filter(([key, entry]) => !(entry === true && /canvas$/i.test(key)))
  return { quorvexCanvas: true, schemaVersion: 1, ...Object.fromEntries(others) } as CanvasDocument
}

/** The normalised text of a canvas; undefined when the text is no canvas. */
export function sanitizeCanvasText(text: string) {
  const value = parseJson(text)
  return hasCanvasMarker(value) ? JSON.stringify(normalizeCanvasDocument(value)) : undefined
}

/** What the open page adds to edges while it draws them. */
const edgeViewState = new Set(
  'sourceX sourceY targetX targetY sourceNode targetNode selected events'.split(' '),
)

/** The canvas as it is stored: without what belongs to the view of one open page. */
export function persistentCanvas(canvas: unknown, fallback?: unknown): CanvasDocument {
  const {
    position: _position,
    zoom: _zoom,
    ...document
  } = normalizeCanvasDocument(
    isRecord(canvas) ? { ...canvas, viewport: recoverCanvasViewport(canvas.viewport, fallback) } : canvas,
  )
  const edges = document.edges.map(edge => {
    const stored = { ...edge }
    for (const key in stored) if (edgeViewState.has(key)) delete stored[key]
    return stored
  })
  return { ...document, edges }
}

export function isValidCanvasViewport(value: unknown): value is CanvasViewport {
  return (
    isPoint(value) && Number.isFinite((value as CanvasViewport).zoom) && (value as CanvasViewport).zoom > 0
  )
}

export function recoverCanvasViewport(viewport: unknown, fallback?: unknown): CanvasViewport {
  const { x, y, zoom } = [viewport, fallback].find(isValidCanvasViewport) ?? { x: 0, y: 0, zoom: 1 }
  return { x, y, zoom }
}

function isPoint(value: unknown): value is CanvasPoint {
  return isRecord(value) && Number.isFinite(value.x) && Number.isFinite(value.y)
}

/** The ids of a list of records; undefined when one is missing, empty or repeated. */
function distinctIds(items: unknown) {
  if (!Array.isArray(items)) return
  const ids = new Set<string>()
  for (const item of items) {
    const id: unknown = item?.id
    if (typeof id !== 'string' || !id || ids.has(id)) return
    ids.add(id)
  }
  return ids
}

function edgesConnect(edges: readonly CanvasEdge[], edgeIds: Set<string>, nodeIds: Set<string>) {
  return (
    edgeIds.isDisjointFrom(nodeIds) &&
    edges.every(({ source, target }) => nodeIds.has(source) && nodeIds.has(target))
  )
}

import { fillPlain, msg, type Message } from '#contracts/i18n/message'
import { isRecord, recordOf, type JsonRecord } from '#contracts/json'
import { isWorkspacePath } from '#contracts/workspace/workspace-path'
import type { CanvasNode, CanvasPoint } from './canvas-document.ts'
import { canvasTree } from './canvas-groups.ts'

export type CanvasMediaKind = 'image' | 'video'
/** A saved result of a generation. */
type CanvasMediaItem = { path: string; mime: string; downloadSource?: string }
type CanvasMediaValue = { url: string; mimeType: string; downloadSource?: string }
type CanvasMediaOutput = { dataType: 'IMAGE' | 'VIDEO'; value: CanvasMediaValue }

/** Finished results, in their order, and the node that asked for them. */
export type CanvasMediaPlacement = {
  nodeId: string
  requestId: string
  kind: CanvasMediaKind
  items: readonly CanvasMediaItem[]
  /** Where the job saved its results; in the page, which knows its node, there is none. */
  directory?: string
  /** Writes the names of new nodes in the user's language. Absent, they are Chinese. */
  translate?: (name: Message) => string
}

/** `owned` is false when all results are on the canvas already. */
export type CanvasMediaPlan = {
  owned: boolean
  /** The node's new output; absent when the user has replaced the old one meanwhile. */
  output?: CanvasMediaOutput
  /** New nodes for the other results. */
  additions: CanvasNode[]
  /** The part of a remade video that the result belongs to. */
  segment?: { runId: string; partId: string; output: CanvasMediaValue }
}

const RESULT_DISTANCE = 760
/** The room that a picture or a video takes, with its title. */
const RESULT_SIZE = { width: 640, height: 380 }
const RESULT_GAP = 40

type Box = CanvasPoint & typeof RESULT_SIZE

/** An open canvas knows how large its nodes are; its file doesn't say. */
function sizeOf({ dimensions }: CanvasNode) {
  const { width, height } = recordOf(dimensions)
  return Number(width) > 0 && Number(height) > 0
    ? { width: Number(width), height: Number(height) }
    : RESULT_SIZE
}

/** Decides where finished results go; undefined when they don't belong on this canvas. */
export function planCanvasMedia(
  nodes: readonly CanvasNode[],
  placement: CanvasMediaPlacement,
): CanvasMediaPlan | undefined {
  const { nodeId, requestId, kind, items, directory, translate = fillPlain } = placement
  const [first] = items
  if (!first || !requestId) return
  const node = nodes.find(({ id }) => id === nodeId)
  const target = directory === undefined ? { nodeId } : canvasMediaTarget(directory)
  if (target?.nodeId !== nodeId) return
  if (target.segment) return planSegment(node, target.segment, placement)

  const shown = new Set(nodes.map(({ data }) => canvasMediaPath(data?.outputs, kind)))
  const data = node?.data
  if (!node || data?.taskRequestId !== requestId || !generates(node, kind))
    return items.every(({ path }) => shown.has(path)) ? { owned: false, additions: [] } : undefined
  if (data.outputs !== undefined && !isRecord(data.outputs)) return

  const current = canvasMediaPath(data.outputs, kind)
  const bound = typeof data.taskOutputPath === 'string' ? data.taskOutputPath : ''
  const replaces = current === first.path || current === bound
  const tree = canvasTree(nodes)
  const ids = new Set(nodes.map(({ id }) => id))
  const added: Pick<CanvasNode, 'id' | 'type' | 'data'>[] = []
  items.forEach((item, index) => {
    if ((index === 0 && replaces) || shown.has(item.path)) return
    const id = freeId(reservedId(data, index) ?? `${requestId}-result-${index + 1}`, ids)
    added.push({
      id,
      type: `remote-${kind}Node`,
      data: {
        label: resultLabel(data, kind, index, translate),
        outputs: { [kind]: mediaOutput(kind, item) },
      },
    })
    ids.add(id)
    shown.add(item.path)
  })
  const boxes = nodes
    .filter(({ type }) => type !== 'canvasGroup')
    .map(other => ({ ...tree.positionOf(other), ...sizeOf(other) }))
  const { x, y } = freeRow(tree.positionOf(node), boxes, added.length)
  const additions = added.map((addition, index): CanvasNode => ({
    ...addition,
    position: { x: x + index * RESULT_DISTANCE, y },
  }))
  return { owned: true, ...(replaces && { output: mediaOutput(kind, first) }), additions }
}

/** The node, and the part of a remade video, that a job's directory belongs to. */
function canvasMediaTarget(directory: unknown) {
  if (!isWorkspacePath(directory)) return
  const [, nodeId, runId, partId] =
    /^assets\/([^/]+)(?:\/segment-remake\/([^/]+)\/([^/]+))?$/.exec(directory) ?? []
  if (!nodeId) return
  return runId && partId ? { nodeId, segment: { runId, partId } } : { nodeId }
}

export const canvasMediaNodeId = (directory: unknown) => canvasMediaTarget(directory)?.nodeId

/** The file that an output shows; empty when there is none. */
export function canvasMediaPath(outputs: unknown, kind: string) {
  const output = isRecord(outputs) ? outputs[kind] : undefined
  const value = isRecord(output) ? output.value : undefined
  return isRecord(value) && typeof value.url === 'string' ? value.url : ''
}

/** Releases a node, or a part of its remake, from a finished job, and from the one whose place that had taken. */
export function clearCanvasMediaTask(data: JsonRecord, requestId: string) {
  if (data.taskRequestId !== requestId) return
  delete data.taskRequestId
  delete data.taskOutputPath
  delete data.taskExtraNodeIds
  delete data.replacedTask
}

/** The part of that id, when the node's video is being remade in that run. */
export function findRemakePart(
  node: CanvasNode | undefined,
  { runId, partId }: { runId: string; partId: string },
): JsonRecord | undefined {
  const run = node?.data?.segmentRemakeRun
  if (!isRecord(run) || run.id !== runId || !Array.isArray(run.parts)) return
  const parts = run.parts.filter(part => isRecord(part) && part.id === partId)
  return parts.length === 1 ? parts[0] : undefined
}

function planSegment(
  node: CanvasNode | undefined,
  segment: { runId: string; partId: string },
  { requestId, kind, items, directory = '' }: CanvasMediaPlacement,
): CanvasMediaPlan | undefined {
  const item = items[0]!
  const part = findRemakePart(node, segment)
  const fits =
    kind === 'video' &&
    items.length === 1 &&
    /^remote-video(Generation)?Node$/.test(node?.type ?? '') &&
    isWorkspacePath(item.path) &&
    item.path.startsWith(`${directory}/`) &&
    /^video\//i.test(item.mime)
  if (!fits || !part) return
  if (part.taskRequestId === requestId)
    return { owned: true, additions: [], segment: { ...segment, output: mediaValue(item) } }
  const { url, mimeType } = isRecord(part.output) ? part.output : {}
  const delivered = part.completedRequestId === requestId && url === item.path && mimeType === item.mime
  return delivered ? { owned: false, additions: [] } : undefined
}

function generates({ type }: CanvasNode, kind: CanvasMediaKind) {
  return type === `remote-${kind}GenerationNode` || (kind === 'image' && type === 'remote-imageNode')
}

function reservedId({ taskExtraNodeIds: ids }: JsonRecord, index: number) {
  const id: unknown = Array.isArray(ids) ? ids[index - 1] : undefined
  return typeof id === 'string' && id ? id : undefined
}

/** Where several results find room in a row: to the right of their node, or nearer to it further down. */
function freeRow({ x: left, y: top }: CanvasPoint, boxes: readonly Box[], count: number): CanvasPoint {
  const width = (count - 1) * RESULT_DISTANCE + RESULT_SIZE.width
  const isTaken = (x: number, y: number) =>
    boxes.some(
      box =>
        x < box.x + box.width &&
        box.x < x + width &&
        y < box.y + box.height &&
        box.y < y + RESULT_SIZE.height,
    )
  const rows = [top, ...boxes.map(({ y, height }) => y + height + RESULT_GAP).filter(y => y > top)]
  let nearest = { x: Infinity, y: top }
  for (const y of rows.sort((one, other) => one - other)) {
    let x = left + RESULT_DISTANCE
    while (x + y < nearest.x + nearest.y && isTaken(x, y)) x += RESULT_DISTANCE
    if (x + y < nearest.x + nearest.y) nearest = { x, y }
  }
  return nearest
}

function freeId(wanted: string, taken: ReadonlySet<string>) {
  let id = wanted
  for (let number = 2; taken.has(id); number++) id = `${wanted}-${number}`
  return id
}

function resultLabel(
  { label, layerDecomposition }: JsonRecord,
  kind: CanvasMediaKind,
  index: number,
  translate: (name: Message) => string,
) {
  if (kind === 'video') return translate(msg`生成视频`)
  if (layerDecomposition && index > 0) return translate(msg`图层 ${index}`)
  return `${(typeof label === 'string' && label.trim()) || '#'} · ${index + 1}`
}

function mediaOutput(kind: CanvasMediaKind, item: CanvasMediaItem): CanvasMediaOutput {
  return { dataType: kind === 'image' ? 'IMAGE' : 'VIDEO', value: mediaValue(item) }
}

function mediaValue({ path, mime, downloadSource }: CanvasMediaItem): CanvasMediaValue {
  const known = downloadSource === 'platform-player' || downloadSource === 'platform-download'
  return { url: path, mimeType: mime, ...(known && { downloadSource }) }
}

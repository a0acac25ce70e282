import { fillPlain, msg, type Message } from '#contracts/i18n/message'
import { isRecord, type JsonRecord } from '#contracts/json'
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
/** The room that a picture or a video takes, with its title: the canvas's file doesn't say how large its nodes are. */
const RESULT_SIZE = { width: 640, height: 380 }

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
  const base = tree.positionOf(node)
  const taken = nodes.filter(({ type }) => type !== 'canvasGroup').map(tree.positionOf)
  const ids = new Set(nodes.map(({ id }) => id))
  const additions: CanvasNode[] = []
  items.forEach((item, index) => {
    if ((index === 0 && replaces) || shown.has(item.path)) return
    const id = freeId(reservedId(data, index) ?? `${requestId}-result-${index + 1}`, ids)
    const position = freePlace(base, taken)
    taken.push(position)
    additions.push({
      id,
      type: `remote-${kind}Node`,
      position,
      data: {
        label: resultLabel(data, kind, index, translate),
        outputs: { [kind]: mediaOutput(kind, item) },
      },
    })
    ids.add(id)
    shown.add(item.path)
  })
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

/** Releases a node from a finished job. */
export function clearCanvasMediaTask(data: JsonRecord, requestId: string) {
  if (data.taskRequestId !== requestId) return
  delete data.taskRequestId
  delete data.taskOutputPath
  delete data.taskExtraNodeIds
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

/** To the right, past whatever stands there. */
function freePlace({ x, y }: CanvasPoint, taken: readonly CanvasPoint[]): CanvasPoint {
  const place = { x: x + RESULT_DISTANCE, y }
  const { width, height } = RESULT_SIZE
  const isTaken = taken.some(other => Math.abs(other.x - place.x) < width && Math.abs(other.y - y) < height)
  return isTaken ? freePlace(place, taken) : place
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

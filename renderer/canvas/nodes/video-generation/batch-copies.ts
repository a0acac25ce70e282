import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { copyData } from '#renderer/canvas/core/graph/stored-records'
import { boxInGroup } from '#renderer/canvas/core/groups/group-frames'
import { placeBeside } from '#renderer/canvas/editing/placing/place-beside'
import { translateUi } from '#renderer/i18n'
import { settingFields, type VideoGenerationNodeData } from './settings/video-settings.ts'

const COPIED: string[] = [
  ...['handles', 'prompt', 'promptModel', 'autoLink', 'referenceOrder', 'videoEditIntent', 'replaceTab'],
  ...['model', ...settingFields],
]
const GAP = 60
/** A copy that nobody has started by then never starts. */
const YOUNG_MS = 120_000

/** Nodes in a row beside this one, with its settings and its inputs. Each orders one video as soon as it is there. */
export function createBatchCopies(graph: CanvasGraph, node: GraphNode, count: number, points?: number) {
  const size = { width: Math.max(360, node.dimensions.width), height: Math.max(300, node.dimensions.height) }
  const obstacles = graph.nodes.value
    .filter(({ parentNode }) => parentNode === node.parentNode)
    .map(boxInGroup)
  const settings = Object.fromEntries(Object.entries(node.data).filter(([field]) => COPIED.includes(field)))

  const copies = Array.from({ length: count }, (_, index) => {
    const gap = GAP + index * (size.width + GAP)
    const position = placeBeside({ ...node.position, ...size }, size, obstacles, {
      gap,
      clearance: { x: 0, y: 40 },
    })
    const label = `${node.data.label || translateUi('视频')} · ${index + 2}`
    const batch = { batchStart: { at: Date.now(), points }, batchId: node.data.batchId }
    const data = { ...copyData(settings), label, videoCount: 1, ...batch }
    return { id: crypto.randomUUID() as string, type: node.type, parentNode: node.parentNode, position, data }
  })
  const wires = graph.edges.value.filter(({ target }) => target === node.id)
  graph.addNodes(copies)
  graph.addEdges(
    copies.flatMap(({ id: target }) =>
      wires.map(({ source, sourceHandle, targetHandle }) => ({
        id: crypto.randomUUID(),
        source,
        sourceHandle,
        target,
        targetHandle,
      })),
    ),
  )
  return copies.map(({ id }) => id)
}

/** Takes a copy's order to start out of its data, and gives it if it still holds. */
export function takeBatchStart(data: VideoGenerationNodeData, now = Date.now()) {
  const start = data.batchStart
  delete data.batchStart
  const age = now - Number(start?.at)
  return age >= 0 && age < YOUNG_MS && !data.outputs?.video && !data.taskRequestId ? start : undefined
}

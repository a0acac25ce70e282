import { onScopeDispose, watch } from 'vue'
import type { Box } from '#renderer/canvas/core/graph/box'
import { useCanvasGraph, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { nodeBox } from './place-beside.ts'

/** What has grown keeps at least so far from the next. */
const LEAST_GAP = 24

type Placed = { id: string; box: Box }

/** How far to the right others must go when a box has grown towards them, and those behind them. */
export function stepsAside(grown: Placed, before: Box, others: readonly Placed[]) {
  const steps = new Map<string, number>()
  const push = (pusher: Box, from: Box, apart: readonly Placed[]) => {
    for (const { id, box } of apart) {
      const gap = box.x - (from.x + from.width)
      const beside = box.y < pusher.y + pusher.height && pusher.y < box.y + box.height
      const step = pusher.x + pusher.width + Math.min(gap, LEAST_GAP) - box.x
      if (gap < 0 || !beside || step <= (steps.get(id) ?? 0)) continue
      steps.set(id, step)
      push({ ...box, x: box.x + step }, box, others)
    }
  }
  push(grown.box, before, others)
  return steps
}

/**
 * A picture or a video that comes into a node may be wider than the node was: its neighbours then step aside, once it
 * is stored there, so that undo knows them to go with it. A file that is still on its way already shows.
 */
export function useRoomForMedia(node: GraphNode, media: { stored: () => unknown; coming: () => unknown }) {
  const graph = useCanvasGraph()
  const moveForMedia = useCanvasService('moveForMedia')
  let before: Box | undefined
  /** The file that shows isn't stored yet. */
  let waits = false
  const placed = (each: GraphNode) => ({ id: each.id, box: nodeBox(each) })

  function makeRoom(narrow: Box) {
    const others = graph.nodes.value.filter(
      other => other !== node && !other.hidden && other.parentNode === node.parentNode,
    )
    const steps = stepsAside(placed(node), narrow, others.map(placed))
    for (const other of others) {
      const { x, y } = other.position
      if (steps.has(other.id)) other.position = { x: x + steps.get(other.id)!, y }
    }
  }

  watch(
    media.coming,
    file => {
      if (file || waits) before = file ? nodeBox(node) : undefined
      waits = Boolean(file)
    },
    { flush: 'sync' },
  )
  watch(
    media.stored,
    () => {
      if (!waits) before = nodeBox(node)
      waits = false
    },
    { flush: 'sync' },
  )
  watch([media.stored, () => node.dimensions.width], ([, width]) => {
    const narrow = before
    if (waits || !narrow || node.dragging || width <= narrow.width) return
    before = undefined
    moveForMedia(node, () => makeRoom(narrow))
  })
  onScopeDispose(() => (before = undefined))
}

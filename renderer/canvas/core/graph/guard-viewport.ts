import { watch } from 'vue'
import { pause } from '#contracts/pause'
import { isValidCanvasViewport, recoverCanvasViewport } from '#creative-core/canvas-document'
import type { CanvasGraph, GraphNode } from './canvas-graph.ts'

const isPositive = (value: unknown) => Number.isFinite(value) && (value as number) > 0
const isPoint = ({ x, y }: { x: number; y: number }) => Number.isFinite(x) && Number.isFinite(y)
/** For the last frames of a movement. */
const GRACE_MS = 200

/**
 * Keeps the view where something can be seen: whoever asks this graph for a view that is none is refused, and one
 * that comes about otherwise is put back.
 */
export function guardViewport(graph: CanvasGraph) {
  let last = recoverCanvasViewport(graph.viewport.value)

  const guard = <
    Name extends 'setViewport' | 'setTransform' | 'zoomTo' | 'setCenter' | 'fitBounds' | 'fitView',
  >(
    name: Name,
    accept: (...args: Parameters<CanvasGraph[Name]>) => boolean,
  ) => {
    const move = graph[name] as (...args: unknown[]) => Promise<boolean>
    const guarded = async (...args: Parameters<CanvasGraph[Name]>) => {
      if (!accept(...args)) return false
      const { duration = 0 } = Object(args.at(-1)) as { duration?: number }
      if (!duration) return move(...args)
      // a movement that the user or the next one takes over never tells its end
      return Promise.race([move(...args), pause(duration + GRACE_MS).then(() => true)])
    }
    Object.assign(graph, { [name]: guarded })
  }
  guard('setViewport', isValidCanvasViewport)
  guard('setTransform', isValidCanvasViewport)
  guard('zoomTo', isPositive)
  guard('setCenter', (x, y, { zoom = 1 } = {}) => isPoint({ x, y }) && isPositive(zoom))
  guard('fitBounds', box => isPoint(box) && isPositive(box.width) && isPositive(box.height))
  guard('fitView', (options = {}) => {
    const wanted = options.nodes?.length ? new Set(options.nodes) : undefined
    const drawn = graph.nodes.value.filter(node => isDrawn(node) && (wanted?.has(node.id) ?? true))
    return wanted ? drawn.length === wanted.size : drawn.length > 0
  })

  watch(
    graph.viewport,
    now => {
      if (isValidCanvasViewport(now)) last = { x: now.x, y: now.y, zoom: now.zoom }
      else void graph.setViewport(last)
    },
    { flush: 'sync' },
  )
}

const isDrawn = ({ computedPosition, dimensions, hidden }: GraphNode) =>
  !hidden && isPoint(computedPosition) && isPositive(dimensions.width) && isPositive(dimensions.height)

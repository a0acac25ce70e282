import { useEventListener } from '@vueuse/core'
import { shallowRef, watch } from 'vue'
import { canvasBars, followCanvasBars } from './canvas-bars.ts'
import type { CanvasGraph } from './canvas-graph.ts'
import { perCanvas } from './per-canvas.ts'

/** A stretch of a view's width, from its left edge. */
export type Lane = { left: number; width: number }

const MARGIN = 12

export const LAYOUT_EVENT = 'quor-canvas-layout'

/** Tells all that floats over the canvas that something else there has come, gone or moved. */
export const announceLayout = () =>
  void requestAnimationFrame(() => window.dispatchEvent(new Event(LAYOUT_EVENT)))

/** For what is placed at every frame, and mustn't measure each time. The canvas in front keeps it up to date. */
export const freeLane = perCanvas('freeLane', () => shallowRef<Lane>())

export function followFreeLane(graph: CanvasGraph) {
  const measureBars = followCanvasBars(graph)
  function measure() {
    const view = graph.vueFlowRef.value
    freeLane(graph).value = view ? freeHorizontalLanes(view) : undefined
    measureBars()
  }
  useEventListener(window, LAYOUT_EVENT, measure)
  watch(() => graph.dimensions.value.width, announceLayout, { immediate: true })
}

/** Of a node's title, under the list of canvases. */
const TITLE = 30

/** Makes every "fit to view" of this graph leave out what floats over it. */
export function fitIntoFreeLane(graph: CanvasGraph) {
  const { fitView } = graph
  const fitBeside: typeof fitView = ({ padding = 0.1, ...options } = {}) => {
    const view = graph.vueFlowRef.value
    if (!view || typeof padding !== 'number') return fitView({ padding, ...options })
    const { width, height } = graph.dimensions.value
    const lane = freeHorizontalLanes(view, 0)
    const air = (length: number) => (length * padding) / (1 + padding) / 2
    const left = lane.left + air(lane.width)
    const right = width - lane.left - lane.width + air(lane.width)
    const { canvases, controls } = canvasBars(graph).value
    const top = Math.max(canvases.height + TITLE, air(height))
    const bottom = Math.max(controls.height, air(height))
    const sides = { left: `${left}px`, right: `${right}px`, top: `${top}px`, bottom: `${bottom}px` } as const
    return fitView({ ...options, padding: sides })
  }
  Object.assign(graph, { fitView: fitBeside })
}

/** The left edge of something that belongs into the lane, if it fits there. */
export const intoLane = (left: number, width: number, lane?: Lane) =>
  lane && width <= lane.width ? Math.max(lane.left, Math.min(left, lane.left + lane.width - width)) : left

/** The widest part of a view that neither the list of nodes nor the chat floats over. */
export function freeHorizontalLanes(view: Element, margin = MARGIN): Lane {
  const whole = view.getBoundingClientRect()
  const floating = [
    view.closest('.canvas')?.querySelector('.canvas-sidebar:not(.is-docked)'),
    document.querySelector('.floatingAgent:not([inert], .docked)'),
  ].flatMap(element => element?.getBoundingClientRect() ?? [])
  return widestLane(
    { left: margin, width: Math.max(0, whole.width - 2 * margin) },
    floating.map(({ left, width }) => ({ left: left - whole.left - MARGIN, width: width + 2 * MARGIN })),
  )
}

/** Where the obstacles leave nothing, the whole. */
export function widestLane(whole: Lane, obstacles: readonly Lane[]): Lane {
  const end = ({ left, width }: Lane) => left + width
  const starts = [whole.left, ...obstacles.map(end).filter(at => at > whole.left)].sort((a, b) => a - b)
  const lanes = starts.map(left => {
    const ahead = obstacles.filter(obstacle => end(obstacle) > left).map(obstacle => obstacle.left)
    return { left, width: Math.min(end(whole), ...ahead) - left }
  })
  const widest = lanes.reduce((best, lane) => (lane.width > best.width ? lane : best))
  return widest.width > 0 ? widest : whole
}

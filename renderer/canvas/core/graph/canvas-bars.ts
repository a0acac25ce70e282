import { useResizeObserver } from '@vueuse/core'
import { shallowRef } from 'vue'
import type { Size } from './box.ts'
import type { CanvasGraph } from './canvas-graph.ts'
import { perCanvas } from './per-canvas.ts'

/** How far the bars at a view's edges reach into it, in pixels, with the space around them. */
export type CanvasBars = {
  /** From the side where reading begins. */
  rail: number
  /** The list of canvases, at the top: longer with every canvas. */
  canvases: Size
  /** How the canvas is seen and moved, at the bottom. */
  controls: Size
}

export const USUAL_BARS: CanvasBars = {
  rail: 92,
  canvases: { width: 400, height: 64 },
  controls: { width: 440, height: 64 },
}

/** For what is placed at every frame, and mustn't measure each time. The canvas in front keeps it up to date. */
export const canvasBars = perCanvas('canvasBars', () => shallowRef(USUAL_BARS))

/**
 * Gives what measures the bars, for when some may have come or gone. That they grow, with the size of the text or a
 * language's words, is seen here.
 */
export function followCanvasBars(graph: CanvasGraph) {
  const bars = shallowRef<HTMLElement[]>([])
  function measure() {
    const view = graph.vueFlowRef.value
    const canvas = view?.closest('.canvas')
    if (!view || !canvas) return
    const rail = canvas.querySelector<HTMLElement>('.canvas-rail')
    const controls = canvas.querySelector<HTMLElement>('.view-controls > :last-child')
    const canvases = document.querySelector<HTMLElement>('.canvas-strip')
    const found = [rail, controls, canvases].filter(bar => bar !== null)
    if (found.some((bar, index) => bar !== bars.value[index])) bars.value = found

    const whole = view.getBoundingClientRect()
    const reach = (bar: HTMLElement | null, usual: Size, margin = 12): Size => {
      if (!bar?.offsetWidth) return usual
      const { left, right, top, bottom } = bar.getBoundingClientRect()
      const width = document.dir === 'rtl' ? whole.right - left : right - whole.left
      return { width: width + margin, height: Math.min(bottom - whole.top, whole.bottom - top) + margin }
    }
    const before = canvasBars(graph).value
    canvasBars(graph).value = {
      rail: reach(rail, { width: before.rail, height: 0 }, 8).width,
      canvases: reach(canvases, before.canvases),
      controls: reach(controls, before.controls),
    }
  }
  useResizeObserver(bars, measure)
  return measure
}

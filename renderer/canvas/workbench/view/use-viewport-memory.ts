import { until, useEventListener, watchThrottled } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { parseJson } from '#contracts/json'
import { isValidCanvasViewport, type CanvasViewport } from '#creative-core/canvas-document'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { pluginKindsSettled } from '#renderer/canvas/core/kinds/plugin-kinds'
import { recall, remember } from '#renderer/page'

/** Shows each canvas again where the user left it. The key names the open canvas; it is empty while none is. */
export function useViewportMemory(graph: CanvasGraph, key: () => string) {
  const keep = (canvas = key()) => {
    if (canvas) remember(`quorvex.viewport.${canvas}`, JSON.stringify(graph.viewport.value))
  }
  watchThrottled(graph.viewport, () => keep(), { throttle: 160 })
  useEventListener(window, 'pagehide', () => keep())
  onScopeDispose(keep)

  async function restore(canvas: string) {
    const kept = readViewport(canvas)
    if (kept) await graph.setViewport(kept)
    const shown = graph.viewport.value
    const drawn = () => graph.nodes.value.some(({ dimensions }) => dimensions.width > 0)
    await until(drawn).toBe(true, { timeout: 5000 })
    // others may have moved everything away meanwhile
    const fitIfEmpty = async () => {
      if (key() === canvas && graph.viewport.value === shown && !anyNodeVisible(graph))
        await graph.fitView({ padding: 0.25, maxZoom: 1 })
    }
    await fitIfEmpty()
    if (pluginKindsSettled.value) return
    // a plug-in's node may turn out smaller than the frame in its place; it is measured in the frame after
    await until(pluginKindsSettled).toBe(true)
    requestAnimationFrame(() => setTimeout(fitIfEmpty))
  }
  watch(
    key,
    (canvas, before) => {
      if (before) keep(before)
      if (canvas) void restore(canvas)
    },
    { flush: 'sync', immediate: true },
  )
}

/** Where the user left a canvas; nothing if it was never moved. */
export function readViewport(canvas: string): CanvasViewport | undefined {
  const kept = parseJson(recall(`quorvex.viewport.${canvas}`) ?? '')
  return isValidCanvasViewport(kept) ? kept : undefined
}

/** Nodes that aren't drawn yet count as visible: nobody knows. */
function anyNodeVisible({
  nodes,
  viewport,
  dimensions,
}: Pick<CanvasGraph, 'nodes' | 'viewport' | 'dimensions'>) {
  const { x, y, zoom } = viewport.value
  const { width, height } = dimensions.value
  const drawn = nodes.value.filter(node => !node.hidden && node.dimensions.width && node.dimensions.height)
  return (
    !drawn.length ||
    drawn.some(({ computedPosition, dimensions: size }) => {
      const left = x + computedPosition.x * zoom
      const top = y + computedPosition.y * zoom
      return left <= width && top <= height && left + size.width * zoom >= 0 && top + size.height * zoom >= 0
    })
  )
}

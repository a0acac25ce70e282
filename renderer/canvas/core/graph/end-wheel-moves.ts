import type { CanvasGraph } from './canvas-graph.ts'

const REST_MS = 150

/**
 * The library ends a pan by wheel only after a second turn of it: a single notch would leave the view moving for good.
 * So a single notch is followed by a turn of no length.
 */
export function endWheelMoves(graph: CanvasGraph) {
  let single: ReturnType<typeof setTimeout> | undefined
  graph.onMoveStart(({ event }) => {
    if (!(event instanceof WheelEvent)) return
    single = setTimeout(() => {
      graph.d3Selection.value?.node()?.dispatchEvent(new WheelEvent('wheel', { cancelable: true }))
    }, REST_MS)
  })
  graph.onMove(({ event }) => {
    if (event instanceof WheelEvent) clearTimeout(single)
  })
}

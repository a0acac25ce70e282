import { useEventListener } from '@vueuse/core'
import { computed, ref, type Ref } from 'vue'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { ignoreSecondPresses } from '#renderer/canvas/workbench/gestures/ignore-second-presses'

/** What the user's hand does on the canvas now. */
export function useCanvasInteraction(graph: CanvasGraph, element: Ref<HTMLElement | null>) {
  ignoreSecondPresses(graph)
  const dragging = ref(false)
  const moving = ref(false)
  graph.onNodeDragStart(() => (dragging.value = true))
  graph.onSelectionDragStart(() => (dragging.value = true))
  graph.onNodeDragStop(() => (dragging.value = false))
  graph.onSelectionDragStop(() => (dragging.value = false))
  // the library tells of a start at each press, and of an end only where the view has changed by then
  graph.onMoveStart(({ event }) => (moving.value = event instanceof WheelEvent))
  graph.onMove(({ event }) => (moving.value ||= 'sourceEvent' in event && Boolean(event.sourceEvent)))
  graph.onMoveEnd(() => (moving.value = false))
  useEventListener(window, ['pointerup', 'pointercancel'], () => (moving.value = false), { capture: true })

  let last: CanvasPoint | undefined
  useEventListener(element, 'pointermove', ({ clientX, clientY }) => (last = { x: clientX, y: clientY }))
  useEventListener(element, 'pointerleave', () => (last = undefined))

  function pointer() {
    const { left, top, width, height } = element.value!.getBoundingClientRect()
    return graph.screenToFlowCoordinate(last ?? { x: left + width / 2, y: top + height / 2 })
  }

  return { interacting: computed(() => dragging.value || moving.value), pointer }
}

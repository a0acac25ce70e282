import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { useHeldKeys } from './use-held-keys.ts'
import { wheelZoomFactor } from './wheel-zoom.ts'

/** Panels over the canvas that aren't part of it. */
const NOT_CANVAS = '.floatingSlot.bottomSlot, .expandedPromptCard, .promptComposerBackdrop'

/** Zooms about the pointer, by pinching or by the wheel with a key. */
export function useZoomGestures(
  graph: CanvasGraph,
  element: Readonly<Ref<HTMLElement | null>>,
  keys: ReturnType<typeof useHeldKeys>,
  active: Readonly<Ref<boolean>>,
) {
  const zoom = (event: WheelEvent) => {
    const target = event.target as Element
    if (!active.value || document.fullscreenElement || graph.userSelectionActive.value) return
    if (!graph.vueFlowRef.value?.contains(target) || target.closest(NOT_CANVAS)) return
    const ctrl = keys.isHeld('ControlLeft') || keys.isHeld('ControlRight')
    const factor = wheelZoomFactor(event, { zooms: keys.zooms.value, ctrl })
    const { d3Zoom, d3Selection } = graph
    if (factor === undefined || !d3Zoom.value || !d3Selection.value) return
    event.preventDefault()
    event.stopPropagation()
    if (factor === 1) return
    const { left, top } = graph.vueFlowRef.value.getBoundingClientRect()
    // @ts-expect-error: its types lack the last argument, by which listeners know that the user moved the view
    d3Zoom.value.scaleBy(d3Selection.value, factor, [event.clientX - left, event.clientY - top], event)
  }
  useEventListener(element, 'wheel', zoom, { capture: true, passive: false })
}

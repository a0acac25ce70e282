import { useEventListener } from '@vueuse/core'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'

/** Presses so soon and so near are one double click. */
const SOON_MS = 400
const NEAR_PX = 4

/**
 * Who double-clicks an entry that adds a node presses the canvas the second time, since the entry has gone by then:
 * that would take selection and keys from the new node.
 */
export function ignoreSecondPresses({ vueFlowRef }: CanvasGraph) {
  let last: { at: number; x: number; y: number; onCanvas: boolean } | undefined
  let ignored = false

  function look({ timeStamp: at, x, y, target }: PointerEvent) {
    const onCanvas = vueFlowRef.value!.contains(target as Node)
    const isSecond = last && at - last.at < SOON_MS && Math.hypot(x - last.x, y - last.y) < NEAR_PX
    ignored = onCanvas && isSecond === true && !last!.onCanvas
    last = { at, x, y, onCanvas }
  }
  useEventListener(window, 'pointerdown', look, { capture: true })

  function ignore(event: MouseEvent) {
    const isByHand = event.type !== 'click' || event.detail > 0
    if (!ignored || !isByHand) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  useEventListener(
    vueFlowRef,
    ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'dblclick'],
    ignore,
    { capture: true },
  )
}

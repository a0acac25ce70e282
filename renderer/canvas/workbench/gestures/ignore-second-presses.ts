import { useEventListener } from '@vueuse/core'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'

/** Presses so soon and so near are one double click. */
const SOON_MS = 400
const NEAR_PX = 4

/** What comes and goes with a node's selection. */
const NODE_TOOLS = '.node-toolbar, .node-panel, [data-canvas-control=close]'

/**
 * Who double-clicks an entry that adds a node presses the canvas the second time, since the entry has gone by then:
 * that would take selection and keys from the new node. Likewise a node's tools may have gone, or come: a double click
 * beside its name would remove it.
 */
export function ignoreSecondPresses({ vueFlowRef }: CanvasGraph) {
  let last: { at: number; x: number; y: number; surface: Element | null } | undefined
  let ignored = false

  function look(event: PointerEvent) {
    const { timeStamp: at, x, y, target } = event
    const canvas = vueFlowRef.value!
    const surface = canvas.contains(target as Node)
      ? ((target as Element).closest(NODE_TOOLS) ?? canvas)
      : null
    const isSecond = last && at - last.at < SOON_MS && Math.hypot(x - last.x, y - last.y) < NEAR_PX
    ignored = surface !== null && isSecond === true && surface !== last!.surface
    last = { at, x, y, surface: ignored ? last!.surface : surface } // a third press isn’t meant for it either
    if (ignored) event.preventDefault() // for those who hear of it before the canvas does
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

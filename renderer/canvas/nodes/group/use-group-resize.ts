import { onScopeDispose, ref, watch } from 'vue'
import { resizeGroup } from '#renderer/canvas/core/groups/group-frames'
import { watchGestureEnd } from '#renderer/canvas/editing/pointer-gestures'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { Box } from '#renderer/canvas/core/graph/box'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { showErrorToast } from '#renderer/kit'

/** Where a corner lies: -1 is left or top, 1 is right or bottom. */
export type Corner = { x: -1 | 1; y: -1 | 1 }

const LEAST = { width: 120, height: 80 }

/** A frame whose corner was dragged; the opposite one stays where it is. */
function dragCorner(frame: Box, corner: Corner, dragged: { x: number; y: number }): Box {
  const width = Math.max(LEAST.width, frame.width + dragged.x * corner.x)
  const height = Math.max(LEAST.height, frame.height + dragged.y * corner.y)
  return {
    x: corner.x < 0 ? frame.x + frame.width - width : frame.x,
    y: corner.y < 0 ? frame.y + frame.height - height : frame.y,
    width,
    height,
  }
}

/** Resizes a group by its corners. However the drag ends, it is one step to undo, and over. */
export function useGroupResize(graph: CanvasGraph, group: GraphNode) {
  const batch = useCanvasService('batchCanvasHistory')
  const active = useCanvasService('canvasUiActive')
  const resizing = ref(false)
  let end: (() => void) | undefined

  function start(press: PointerEvent, corner: Corner) {
    if (press.button !== 0 || end) return
    const handle = press.currentTarget as HTMLElement
    const place = (event: PointerEvent) =>
      graph.screenToFlowCoordinate({ x: event.clientX, y: event.clientY })
    const from = place(press)
    const frame = { ...group.position, ...group.dimensions }
    const over = Promise.withResolvers<void>()
    const listening = new AbortController()
    const stopWatching = watchGestureEnd(press, () => end?.(), { released: true })
    end = () => {
      end = undefined
      stopWatching()
      listening.abort()
      group.resizing = resizing.value = false
      over.resolve()
    }
    handle.addEventListener('pointermove', move, { signal: listening.signal })
    handle.setPointerCapture(press.pointerId)
    group.resizing = resizing.value = true
    batch(() => over.promise).catch(error => {
      end?.()
      showErrorToast(error, '分组缩放失败')
    })

    function move(event: PointerEvent) {
      if (event.pointerId !== press.pointerId) return
      if (graph.findNode(group.id) !== group) return end?.()
      const to = place(event)
      resizeGroup(graph.nodes.value, group, dragCorner(frame, corner, { x: to.x - from.x, y: to.y - from.y }))
    }
  }

  watch(
    () => active.value,
    now => now === false && end?.(),
  )
  onScopeDispose(() => end?.())
  return { resizing, start }
}

import { watch } from 'vue'
import type { Box } from '#renderer/canvas/core/graph/box'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { resizeGroup } from '#renderer/canvas/core/groups/group-frames'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { showErrorToast, usePointerDrag } from '#renderer/kit'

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
  const drag = usePointerDrag()
  const place = ({ clientX: x, clientY: y }: PointerEvent) => graph.screenToFlowCoordinate({ x, y })

  function start(press: PointerEvent, corner: Corner) {
    drag.start(press, () => {
      const from = place(press)
      const frame = { ...group.position, ...group.dimensions }
      const over = Promise.withResolvers<void>()
      group.resizing = true
      batch(() => over.promise).catch(error => {
        drag.stop()
        showErrorToast(error, '分组缩放失败')
      })
      return {
        move(event) {
          if (graph.findNode(group.id) !== group) return drag.stop()
          const to = place(event)
          const dragged = { x: to.x - from.x, y: to.y - from.y }
          resizeGroup(graph.nodes.value, group, dragCorner(frame, corner, dragged))
        },
        end() {
          group.resizing = false
          over.resolve()
        },
      }
    })
  }

  watch(
    () => active.value,
    now => now === false && drag.stop(),
  )
  return { resizing: drag.dragging, start }
}

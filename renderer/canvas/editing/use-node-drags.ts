import { onScopeDispose, watch, type Ref } from 'vue'
import { generalSettings } from '#renderer/app-settings'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { endGesture, watchGestureEnd, type Gesture } from '#renderer/kit'
import { matchesHeldShortcut, type CanvasShortcutId } from '#renderer/shortcuts'
import { startDragCopy, type DragCopy } from './copying/drag-copy.ts'
import { dropIntoGroups } from './groups/drop-into-groups.ts'

/** What follows when nodes are dragged: they change groups, or copies of them do. Every drag ends, and once. */
export function useNodeDrags(canvas: OpenCanvas, active: Readonly<Ref<boolean>>) {
  const { graph } = canvas
  let abandon: (() => void) | undefined
  let stopWatching: (() => void) | undefined
  let copy: DragCopy | undefined

  graph.onNodeDragStart(drag => {
    const start = drag.event as Gesture
    abandon = () => {
      endGesture(start)
      if (!abandon) return
      // whoever should have heard it is gone, such as the node itself
      for (const node of drag.nodes) node.dragging = false
      void graph.emits.nodeDragStop(drag)
    }
    stopWatching = watchGestureEnd(start, abandon)
    const held = (id: CanvasShortcutId) =>
      matchesHeldShortcut(start, generalSettings.value.canvasShortcuts[id], new Set())
    const withEdges = held('duplicateOnDrag')
    const free = active.value && !canvas.settings.busyWith
    if (free && (withEdges || held('copyOnDrag'))) copy = startDragCopy(canvas, drag.nodes, withEdges)
  })
  graph.onNodeDrag(() => copy?.update())
  graph.onNodeDragStop(({ nodes }) => {
    if (!abandon) return
    abandon = undefined
    stopWatching?.()
    if (copy) copy.finish()
    else dropIntoGroups(graph, nodes)
    copy = undefined
  })
  watch([active, canvas.id], () => abandon?.(), { flush: 'sync' })
  onScopeDispose(() => abandon?.())
}

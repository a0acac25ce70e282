import { computed, effect, nextTick, onScopeDispose, stop } from 'vue'
import type { CanvasGraph } from './canvas-graph.ts'
import { recordReader, storedEdge, storedNode } from './stored-records.ts'

export type CanvasRecords = ReturnType<typeof useCanvasRecords>

/**
 * The canvas as its file would hold it now, and word of every change to that. A drag counts as one change, at its
 * end: nothing is written, compared or even looked at while nodes move, nor before all of the canvas is there.
 */
export function useCanvasRecords(graph: CanvasGraph, isOpen = () => true) {
  const readNode = recordReader(storedNode)
  const readEdge = recordReader(storedEdge)
  const records = computed(() => ({
    nodes: graph.nodes.value.map(node => readNode(node)),
    edges: graph.edges.value.map(edge => readEdge(edge)),
  }))
  const listeners = new Set<() => void>()
  let dragging = false
  let waiting = false

  async function lookSoon() {
    if (waiting || dragging) return
    waiting = true
    await nextTick()
    waiting = false
    if (dragging) return
    follow()
    for (const listener of listeners) listener()
  }
  const follow = effect(() => void (isOpen() && records.value), { scheduler: lookSoon })
  onScopeDispose(() => stop(follow))

  const startDrag = () => (dragging = true)
  const endDrag = () => {
    dragging = false
    void lookSoon()
  }
  graph.onNodeDragStart(startDrag)
  graph.onSelectionDragStart(startDrag)
  graph.onNodeDragStop(endDrag)
  graph.onSelectionDragStop(endDrag)

  return {
    read: () => records.value,
    onChange(listener: () => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

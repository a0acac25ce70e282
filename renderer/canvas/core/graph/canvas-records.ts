import { computed, effect, nextTick, onScopeDispose, stop } from 'vue'
import type { CanvasEdge, CanvasNode } from '#creative-core/canvas-document'
import type { CanvasGraph } from './canvas-graph.ts'
import { recordReader, storedEdge, storedNode, type StoredRecord } from './stored-records.ts'

/** All of a canvas at one moment. */
export type CanvasLook = { nodes: StoredRecord<CanvasNode>[]; edges: StoredRecord<CanvasEdge>[] }

export type CanvasRecords = ReturnType<typeof useCanvasRecords>

/**
 * The canvas as its file would hold it now, and word of every change to that. A drag counts as one change, at its
 * end: nothing is written, compared or even looked at while nodes move.
 */
export function useCanvasRecords(graph: CanvasGraph) {
  const readNode = recordReader(storedNode)
  const readEdge = recordReader(storedEdge)
  const nodes = computed(() => graph.nodes.value.map(readNode))
  const edges = computed(() => graph.edges.value.map(readEdge))
  const records = computed<CanvasLook>(() => ({ nodes: nodes.value, edges: edges.value }))
  const listeners = new Set<() => void>()
  let dragging = false
  let waiting = false

  async function lookSoon() {
    if (waiting || dragging) return
    waiting = true
    await nextTick()
    waiting = false
    // nodes that write files of their own call as well, though they read as before
    if (dragging || !follow.effect.dirty) return
    follow()
    for (const listener of listeners) listener()
  }
  const follow = effect(() => void records.value, { scheduler: lookSoon })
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

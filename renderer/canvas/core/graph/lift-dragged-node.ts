import { computed, shallowRef, watch } from 'vue'
import { isGroup } from '#renderer/canvas/core/groups/group-frames'
import type { CanvasGraph, GraphNode } from './canvas-graph.ts'
import { shiftWithoutLayers } from './shift-without-layers.ts'

/**
 * A node that is dragged lies above all others, as a layer of its own that is only shifted. Of several, each would need
 * one, and a group has to stay below its members.
 */
export function liftDraggedNode({ vueFlowRef, onNodeDragStart, onNodeDragStop }: CanvasGraph) {
  const held = shallowRef<GraphNode>()
  onNodeDragStart(({ node, nodes }) => {
    if (nodes.length === 1 && !isGroup(node)) held.value = node
  })
  onNodeDragStop(() => (held.value = undefined))
  const lifted = computed(() => {
    if (!held.value?.dragging) return undefined // copies of it are dragged off, and it stays below them
    return vueFlowRef.value?.querySelector(`.vue-flow__node[data-id="${CSS.escape(held.value.id)}"]`)
  })
  watch(lifted, (now, before) => {
    before?.removeAttribute('data-lifted')
    now?.setAttribute('data-lifted', '')
  })
  shiftWithoutLayers(
    () => lifted.value,
    () => Boolean(lifted.value),
  )
}

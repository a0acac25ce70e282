import { shallowRef, watch } from 'vue'
import type { CanvasGraph } from './canvas-graph.ts'
import { shiftWithoutLayers } from './shift-without-layers.ts'

/**
 * A node that is dragged lies above all others, as a layer of its own that is only shifted. Of several, each would need
 * one, and a group has to stay below its members.
 */
export function liftDraggedNode({ vueFlowRef, onNodeDragStart, onNodeDragStop }: CanvasGraph) {
  const lifted = shallowRef<Element | null>()
  onNodeDragStart(({ node, nodes }) => {
    if (nodes.length === 1 && !node.isParent)
      lifted.value = vueFlowRef.value?.querySelector(`.vue-flow__node[data-id="${CSS.escape(node.id)}"]`)
  })
  onNodeDragStop(() => (lifted.value = undefined))
  watch(lifted, (now, before) => {
    before?.removeAttribute('data-lifted')
    now?.setAttribute('data-lifted', '')
  })
  shiftWithoutLayers(
    () => lifted.value,
    () => Boolean(lifted.value),
  )
}

import { useElementSize, type MaybeComputedElementRef } from '@vueuse/core'
import { computed, onScopeDispose, watchEffect } from 'vue'
import { useCanvasGraph, useGraphNodeId } from '#renderer/canvas/core/graph/canvas-graph'
import { inDocumentView } from '#renderer/canvas/core/graph/document-views'
import { openTools, placeNodeTools, toolRoom, toolScene, type PanelWishes } from './place-tools.ts'

/** The style of a node's toolbar or panel, which keeps its size on the screen at every zoom and stays in the view. */
export function useToolPlace(
  tool: 'toolbar' | 'panel',
  element: MaybeComputedElementRef,
  wishes = (): PanelWishes => ({}),
) {
  const graph = useCanvasGraph()
  const node = graph.findNode(useGraphNodeId())!
  const { width, height } = useElementSize(element, undefined, { box: 'border-box' })
  const size = computed(() => ({ width: width.value, height: height.value, ...wishes() }))
  const open = openTools(graph)
  watchEffect(() => (open[tool] = size.value))
  onScopeDispose(() => open[tool] === size.value && (open[tool] = undefined))

  return computed(() => {
    if (inDocumentView(graph, node)) return { position: 'relative' as const, maxWidth: '90vw' }
    const scene = toolScene(graph, node)
    const { card, zoom } = scene
    const room = toolRoom(scene)
    const { left, top } = placeNodeTools({ ...scene, [tool]: size.value })[tool]
    return {
      maxWidth: `${room.width}px`,
      '--editor-max-height': `${room.height}px`,
      scale: 1 / zoom,
      translate: `${(left - card.x) / zoom}px ${(top - card.y) / zoom}px`,
    }
  })
}

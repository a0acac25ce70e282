import { createSharedComposable, useDocumentVisibility } from '@vueuse/core'
import { computed, nextTick, ref, watch, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import {
  isChosen,
  useCanvasGraph,
  type CanvasGraph,
  type GraphNode,
} from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'
import { useNodeInSight } from '#renderer/canvas/core/graph/use-in-sight'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'

const NEAR = '240px'
/** Below this zoom hundreds of players can be in view, too small to be used. */
const FROM_AFAR = 0.4

const useVisibility = createSharedComposable(useDocumentVisibility)
const fromAfarOn = perCanvas('playersFromAfar', (graph: CanvasGraph) =>
  computed(() => graph.viewport.value.zoom < FROM_AFAR),
)

/** Whether somebody can see a player, and so whether it may hold a decoder. */
export function usePlayerActivity(
  node: GraphNode,
  box: Readonly<Ref<HTMLElement | null>>,
  fullscreen: Ref<boolean>,
) {
  const graph = useCanvasGraph()
  const uiActive = useCanvasService('canvasUiActive')
  const interacting = useCanvasService('canvasInteracting')
  const visibility = useVisibility()
  const inSight = useNodeInSight(node)
  const fromAfar = fromAfarOn(graph)

  const intersects = ref(false)
  const observed = computed(() => inSight.value && !fromAfar.value && box.value)
  watch(observed, (element, _, onCleanup) => {
    if (!element) return void (intersects.value = false)
    // the canvas clips what it holds, which only the second margin sees past
    const margins = { rootMargin: NEAR, scrollMargin: NEAR }
    const observer = new IntersectionObserver(
      seen => (intersects.value = seen.at(-1)!.isIntersecting),
      margins,
    )
    observer.observe(element)
    onCleanup(() => observer.disconnect())
  })

  const inFront = computed(() => visibility.value === 'visible' && uiActive.value)
  const near = computed(() => inSight.value && (fromAfar.value || intersects.value))
  const active = computed(() => inFront.value && (near.value || fullscreen.value))

  return {
    inSight,
    inFront,
    active,
    /** It should load without being asked to. Not while the view moves: most of what passes by isn't looked at. */
    eager: computed(() => active.value && (isChosen(graph, node) || !(fromAfar.value || interacting.value))),
    async bringIntoView() {
      if (!active.value && inFront.value) {
        await graph.fitView({ nodes: [node.id], duration: 0, padding: 0.25, maxZoom: 1 })
        await nextTick()
        intersects.value = true // before the observer has seen it
      }
      if (!active.value) throw failure('请切换到该视频所在画布并保持窗口可见', 409)
    },
  }
}

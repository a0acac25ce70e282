import {
  computed,
  inject,
  onScopeDispose,
  provide,
  shallowRef,
  watch,
  type InjectionKey,
  type Ref,
} from 'vue'
import type { Box } from './box.ts'
import { useCanvasGraph, type CanvasGraph, type GraphNode } from './canvas-graph.ts'
import { inDocumentView } from './document-views.ts'
import { belongsInSight, sightChanges, type Sighted } from './sight.ts'

/** Each may have to be styled anew, and whole rows of them at once would be a stutter. */
const MOST_A_FRAME = 16

const sightKey: InjectionKey<typeof useInSight> = Symbol('sight')

/**
 * Whether a part of the canvas is in the view or around it. At every frame the browser goes through all that it paints,
 * wherever that lies: so the rest, though laid out and measured, isn't painted, and its pictures wait.
 */
export const useInSight = (box: () => Box): Readonly<Ref<boolean>> => inject(sightKey)!(box)

/** One that is shown among the documents is seen, wherever it lies. */
export function useNodeInSight(node: GraphNode): Readonly<Ref<boolean>> {
  const graph = useCanvasGraph()
  const inSight = useInSight(() => {
    const { computedPosition, dimensions } = node
    return {
      x: computedPosition.x,
      y: computedPosition.y,
      width: dimensions.width,
      height: dimensions.height,
    }
  })
  return computed(() => inSight.value || inDocumentView(graph, node))
}

/** Around all that a graph draws. */
export function provideSight({ viewport, dimensions }: CanvasGraph, moves: Readonly<Ref<boolean>>) {
  const view = computed(() => ({ ...viewport.value, ...dimensions.value, moves: moves.value }))
  const things = new Set<Sighted & { update: () => void }>()
  let frame = 0

  function look() {
    cancelAnimationFrame(frame)
    const { now, pending } = sightChanges(things, view.value, MOST_A_FRAME)
    for (const thing of now) thing.update()
    if (pending) frame = requestAnimationFrame(look)
  }
  watch(view, look)
  onScopeDispose(() => cancelAnimationFrame(frame))

  provide(sightKey, box => {
    const told = shallowRef(false)
    const thing = {
      box: box(),
      inSight: false,
      update() {
        told.value = thing.inSight = belongsInSight(thing, view.value)
      },
    }
    thing.update()
    watch(box, moved => {
      thing.box = moved
      thing.update()
    })
    things.add(thing)
    onScopeDispose(() => things.delete(thing))
    return told
  })
}

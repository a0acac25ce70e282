import { onScopeDispose, ref, watch, type Ref } from 'vue'
import type { GraphNode } from '#renderer/canvas/graph/canvas-graph'

/** So far outside of the view, in pixels, a node's media begins to load. */
const AHEAD = '240px'

const waiting = new WeakMap<Element, () => void>()
let observer: IntersectionObserver | undefined

/** One for all nodes of the page. */
const nearby = () =>
  (observer ??= new IntersectionObserver(
    seen => {
      for (const { isIntersecting, target } of seen) if (isIntersecting) waiting.get(target)?.()
    },
    // the canvas cuts off what is outside of it, so it needs the margin as well
    { rootMargin: AHEAD, scrollMargin: AHEAD } as IntersectionObserverInit,
  ))

/** Turns true, for good, once the node has come near the view or was selected: its media may load then. */
export function usePreviewReady(element: Readonly<Ref<HTMLElement | null>>, node: GraphNode) {
  const ready = ref(node.selected)
  let shown: HTMLElement | null = null
  const stop = () => {
    if (shown) nearby().unobserve(shown)
    shown = null
  }
  watch(
    () => [element.value, ready.value || node.selected] as const,
    ([target, done]) => {
      stop()
      if (done) ready.value = true
      else if (target) {
        shown = target
        waiting.set(target, () => (ready.value = true))
        nearby().observe(target)
      }
    },
    { flush: 'post' },
  )
  onScopeDispose(stop)
  return ready
}

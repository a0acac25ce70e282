import { useEventListener } from '@vueuse/core'
import { isChosen, type CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeElement, showNodes, bringIntoView } from '#renderer/canvas/editing/placing/show-nodes'

const STOP = '.vue-flow__node'
const TOOL = '.node-toolbar :is(button:enabled, a[href])'
/** A node that has just come into view is painted a few frames later. */
const MOST_FRAMES = 30

/**
 * By keyboard, each node is one stop, wherever it lies: the view follows. What is in a node is reached once it is
 * selected, which Enter does, its toolbar first. A node that was clicked is no stop: the canvas has the keys then.
 */
export function useNodeStops(graph: CanvasGraph, end: () => HTMLElement | null) {
  // to the browser, one that was clicked looks the same as soon as any key is pressed
  let byTab = false
  useEventListener(window, 'keydown', ({ key }) => (byTab = key === 'Tab'), { capture: true })
  useEventListener(window, 'pointerdown', () => (byTab = false), { capture: true })
  const nodeOf = (stop: HTMLElement) => graph.findNode(stop.dataset.id)!

  async function go(id: string) {
    await bringIntoView(graph, [id], { gently: true, duration: 0 })
    for (let frames = 0; frames < MOST_FRAMES; frames++) {
      const stop = nodeElement(graph, id)
      stop?.focus({ preventScroll: true })
      if (!stop || stop === document.activeElement) return
      await new Promise(requestAnimationFrame)
    }
  }

  /** A group's tools lie outside of it. Who walks past either end of them is at the group again. */
  function groupBehind({ key, shiftKey, target }: KeyboardEvent) {
    const tools = (target as Element).closest<HTMLElement>('[data-tools-of]')
    const isAtEnd = tools && [...tools.querySelectorAll(TOOL)].at(shiftKey ? 0 : -1) === target
    return key === 'Tab' && isAtEnd ? nodeElement(graph, tools.dataset.toolsOf!) : undefined
  }

  function onKeydown(event: KeyboardEvent) {
    const { key, shiftKey } = event
    const group = groupBehind(event)
    const target = group ?? event.target
    if (!(target instanceof HTMLElement) || !(group || target.matches(`${STOP}[data-by-keyboard]`))) return
    const node = nodeOf(target)
    if (key === 'Enter' && !node.selected) {
      event.preventDefault()
      event.stopPropagation()
      return void showNodes(graph, [node.id], { gently: true })
    }
    if (key !== 'Tab') return
    event.stopPropagation() // no shortcut
    if (group && shiftKey) {
      event.preventDefault()
      return void go(node.id)
    }
    if (!group && !shiftKey && isChosen(graph, node)) {
      const tool = graph.vueFlowRef.value!.querySelector<HTMLElement>(TOOL) // only one node has them
      if (tool) event.preventDefault()
      return tool?.focus({ preventScroll: true })
    }
    const stops = [...graph.vueFlowRef.value!.querySelectorAll<HTMLElement>(STOP)]
    const next = stops[stops.indexOf(target) + (shiftKey ? -1 : 1)]
    if (next) {
      event.preventDefault()
      void go(next.dataset.id!)
    } else if (!shiftKey) end()?.focus({ preventScroll: true }) // the browser goes on from there
  }

  /** The browser itself knows no stops: it comes to the last field of the last node, and scrolls to it. */
  function onFocus({ target }: FocusEvent) {
    const stop = byTab && (target as Element).closest<HTMLElement>(STOP)
    if (!stop) return
    for (let at = stop.parentElement; at && graph.vueFlowRef.value!.contains(at); at = at.parentElement)
      at.scrollTo(0, 0)
    if (target === stop) {
      stop.toggleAttribute('data-by-keyboard', true)
      void bringIntoView(graph, [stop.dataset.id!], { gently: true, duration: 0 }) // from outside, to one out of sight
    } else if (!isChosen(graph, nodeOf(stop))) void go(stop.dataset.id!)
  }

  useEventListener(graph.vueFlowRef, 'keydown', onKeydown, { capture: true })
  useEventListener(graph.vueFlowRef, 'focusin', onFocus)
  useEventListener(graph.vueFlowRef, 'focusout', ({ target }) =>
    (target as Element).removeAttribute('data-by-keyboard'),
  )
}

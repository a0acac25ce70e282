import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { selectOnly, type CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'

const FRAME = '.vue-flow__nodesselection-rect'

/**
 * Several nodes that were selected one by one get the same frame around them as those selected by a drag. It lies over
 * them, so that they are dragged together, but a click goes to what is under it, and wires are drawn from its ports.
 */
export function useSelectionBox(graph: CanvasGraph) {
  const { getSelectedNodes, userSelectionActive, nodesSelectionActive } = graph
  let own = false
  watch(
    () => !userSelectionActive.value && getSelectedNodes.value.length > 1,
    several => {
      if (several && !nodesSelectionActive.value) own = nodesSelectionActive.value = true
      else if (!several && own) own = nodesSelectionActive.value = false
    },
  )

  useEventListener(graph.vueFlowRef, 'click', ({ target, clientX, clientY }) => {
    const pressed = target as Element
    // names stand outside of the frame, where a click would keep all selected
    const isOnName = pressed.closest('.node-head') && !pressed.closest('button, input')
    if (!pressed.matches(FRAME) && (!isOnName || graph.multiSelectionActive.value)) return
    const under = (isOnName ? [pressed] : document.elementsFromPoint(clientX, clientY)).map(element =>
      element.closest('.vue-flow__node'),
    )
    const node = graph.findNode(under.find(element => element)?.getAttribute('data-id'))
    const others = getSelectedNodes.value.filter(each => each !== node)
    if (!node) selectOnly(graph, [])
    else if (!graph.multiSelectionActive.value) selectOnly(graph, [node])
    else selectOnly(graph, node.selected ? others : [...others, node])
    nodesSelectionActive.value = getSelectedNodes.value.length > 1
  })

  /** While the pointer is on a port, the frame lets it through. */
  let open: HTMLElement | undefined
  useEventListener(graph.vueFlowRef, 'pointermove', ({ target, buttons, clientX, clientY }) => {
    const frame = open ?? (target as HTMLElement)
    if (buttons || !frame.matches(FRAME)) return
    const isOnPort = document.elementsFromPoint(clientX, clientY).some(under => under.matches('.node-port'))
    frame.style.pointerEvents = isOnPort ? 'none' : ''
    open = isOnPort ? frame : undefined
  })
}

import { useEventListener } from '@vueuse/core'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { isGroup } from '#renderer/canvas/core/groups/group-frames'
import { selectOnly, type GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { inDocumentView } from '#renderer/canvas/core/graph/document-views'
import { nodeElement, showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { isNarrow } from '#renderer/canvas/node-kit/frame/place-tools'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { isForCanvas } from '#renderer/keys'

const FIELD = 'input, textarea, [contenteditable]:not([contenteditable=false])'
/** Where the keyboard goes in a node: to what is written or pressed there, or else to its name. */
const controls = [
  `:is(.content-card, .node-panel) :is(${FIELD})`,
  ':is(.content-card, .node-toolbar) button:enabled',
  '.node-title',
]

/**
 * Nodes open their menu at the right mouse button and come into view at a double click. The keyboard does the same:
 * the menu key, and Enter, which goes into the node; Escape comes back.
 */
export function useNodeMenus({ graph, settings }: OpenCanvas) {
  const active = useCanvasService('canvasUiActive')

  function open(node: GraphNode | undefined, at: CanvasPoint) {
    const elsewhere = node && inDocumentView(graph, node)
    if (!elsewhere) leave() // what the menu shows as keys shall work after it
    if (node && (elsewhere || !node.selected)) selectOnly(graph, [node])
    const selected = graph.getSelectedNodes.value
    const page = !node ? 'actions' : selected.length > 1 || isGroup(node) ? 'selection' : 'node'
    settings.menu = { page, at }
  }

  graph.onNodeContextMenu(({ node, event }) => {
    const { target, clientX: x, clientY: y } = event as MouseEvent
    if (hasSelectedText(target)) return // the system's own menu copies it
    event.preventDefault()
    open(graph.findNode(node.id), { x, y })
  })
  graph.onNodeDoubleClick(({ node, event }) => {
    if (!(event.target as Element).closest(FIELD)) void showNodes(graph, [node.id])
  })
  graph.onNodeClick(({ node }) => {
    if (isNarrow(graph.dimensions.value) && graph.getSelectedNodes.value.length < 2)
      void showNodes(graph, [node.id])
  })

  const leave = () => (document.activeElement as HTMLElement | null)?.blur()
  async function enter(node: GraphNode) {
    await showNodes(graph, [node.id])
    const element = nodeElement(graph, node.id)
    const found = controls.map(control => element?.querySelector<HTMLElement>(control))
    found.find(control => control)?.focus({ preventScroll: true })
  }

  useEventListener(window, 'keydown', event => {
    const { key, shiftKey, target, defaultPrevented } = event
    if (!active.value) return
    if (
      key === 'Escape' &&
      !defaultPrevented &&
      (target as Element).closest('.vue-flow__node, .node-toolbar, .node-entry__main')
    )
      leave()
    if (!isForCanvas(event, graph.vueFlowRef.value)) return
    const [node] = graph.getSelectedNodes.value
    if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) {
      event.preventDefault()
      const { left, top } = graph.vueFlowRef.value!.getBoundingClientRect()
      const at = node ? graph.flowToScreenCoordinate(node.computedPosition) : { x: left, y: top }
      open(node, { x: at.x + 24, y: at.y + 24 })
    }
    if (key === 'Enter' && node && graph.getSelectedNodes.value.length === 1 && !isGroup(node)) {
      event.preventDefault()
      void enter(node)
    }
  })
}

function hasSelectedText(target: EventTarget | null) {
  const isField = target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement
  return isField && target.selectionStart !== target.selectionEnd
}

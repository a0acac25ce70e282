import { nextTick, watch } from 'vue'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { findPort } from '#renderer/canvas/core/ports/node-ports'
import type { NodePort } from '#renderer/canvas/core/ports/typed-values'

/** Between a node and what a press on its port adds beside it. */
const GAP = 120
/** How far the pointer may go, in pixels, and still only press. */
const STILL = 5

/**
 * A wire that ends on the bare canvas asks which node to put there, and so does a press on a port, for a place beside
 * its node. The wire stays until the menu closes.
 */
export function useDrawnWires({ graph, settings }: OpenCanvas) {
  let start: { at: CanvasPoint; node: GraphNode; port: NodePort } | undefined

  graph.onConnectStart(({ event, nodeId, handleId, handleType }) => {
    settings.menu = undefined
    const node = graph.findNode(nodeId)
    const port = handleType && findPort(node, handleType, handleId)
    start = event && node && port ? { at: screenPoint(event), node, port } : undefined
  })
  graph.onConnect(() => (start = undefined))
  graph.onConnectEnd(async event => {
    if (!start || !event || event.type === 'touchcancel') return
    const { at: from, node, port } = start
    start = undefined
    const at = screenPoint(event)
    const under = document.elementFromPoint(at.x, at.y)
    const pressed = Math.hypot(at.x - from.x, at.y - from.y) < STILL
    if (!pressed && !graph.vueFlowRef.value?.querySelector('.vue-flow__pane')?.isSameNode(under)) return

    const handle = graph.connectionStartHandle.value!
    await nextTick() // the graph ends its own line after this event
    const { left, top } = graph.vueFlowRef.value!.getBoundingClientRect()
    graph.startConnection(handle, { x: at.x - left, y: at.y - top })
    settings.menu = {
      page: 'nodes',
      at,
      wire: { nodeId: node.id, port },
      place: pressed ? beside(node, port) : undefined,
    }
  })
  watch(
    () => settings.menu?.wire,
    (wire, before) => before && !wire && graph.endConnection(),
  )
}

function beside({ computedPosition: { x, y }, dimensions }: GraphNode, port: NodePort) {
  const step = (dimensions.width || 600) + GAP
  return { x: port.type === 'source' ? x + step : x - step, y }
}

function screenPoint(event: MouseEvent | TouchEvent): CanvasPoint {
  const { clientX: x, clientY: y } = 'changedTouches' in event ? event.changedTouches[0]! : event
  return { x, y }
}

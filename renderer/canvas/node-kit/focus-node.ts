import { nextTick } from 'vue'
import { failure } from '#contracts/errors'
import { selectOnly, type CanvasGraph, type GraphNode } from '#renderer/canvas/graph/canvas-graph'

/** What stays free beside a focused node and below it, for the canvas's own bars, in pixels. */
const BESIDE = 80
const BELOW = 80
const MARGIN = 16
/** The node's title, in its own units. */
const TITLE = 36

/** Selects a node alone and brings it into view, with the tools that open around it. */
export async function focusNode(graph: CanvasGraph, node: GraphNode, { duration = 300 } = {}) {
  selectOnly(graph, [node])
  graph.nodesSelectionActive.value = false
  await nextTick()
  const element = nodeElement(graph, node.id)
  if (!element?.offsetWidth) throw failure('请先切回画布并等待节点显示', 409)

  const heightOf = (tools: string) => element.querySelector(tools)?.getBoundingClientRect().height ?? 0
  const top = MARGIN + heightOf('.node-toolbar')
  const bottom = BELOW + heightOf('.node-panel')
  const view = graph.dimensions.value
  const room = {
    width: view.width - 2 * BESIDE,
    height: Math.max(view.height / 3, view.height - top - bottom),
  }
  const { x, y } = node.computedPosition
  const { width } = node.dimensions
  const height = node.dimensions.height + TITLE
  const fitting = Math.min(1, room.width / width, room.height / height)
  const zoom = Math.max(graph.minZoom.value, fitting)
  await graph.setViewport(
    {
      x: (view.width - width * zoom) / 2 - x * zoom,
      y: top + (room.height - height * zoom) / 2 - (y - TITLE) * zoom,
      zoom,
    },
    { duration },
  )
}

export const nodeElement = (graph: CanvasGraph, nodeId: string) =>
  graph.vueFlowRef.value?.querySelector<HTMLElement>(
    `.vue-flow__node[data-id="${CSS.escape(nodeId)}"] > .node-frame`,
  )

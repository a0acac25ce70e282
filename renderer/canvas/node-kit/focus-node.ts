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
  const view = graph.dimensions.value
  const lane = freeLane(graph.vueFlowRef.value!)
  const height = Math.max(view.height / 3, view.height - top - BELOW - heightOf('.node-panel'))
  const { x, y } = node.computedPosition
  const size = { width: node.dimensions.width, height: node.dimensions.height + TITLE }
  const fitting = Math.min(1, lane.width / size.width, height / size.height)
  const zoom = Math.max(graph.minZoom.value, fitting)
  await graph.setViewport(
    {
      x: lane.left + (lane.width - size.width * zoom) / 2 - x * zoom,
      y: top + (height - size.height * zoom) / 2 - (y - TITLE) * zoom,
      zoom,
    },
    { duration },
  )
}

/** The wider part of the view beside the node list, where that floats over the canvas. */
function freeLane(view: HTMLElement) {
  const { left, width } = view.getBoundingClientRect()
  const list = view
    .closest('.canvas')
    ?.querySelector('.canvas-sidebar:not(.is-docked)')
    ?.getBoundingClientRect()
  const before = { left: BESIDE, width: (list ? list.left - left : width - BESIDE) - BESIDE }
  const after = list && { left: list.right - left, width: left + width - list.right - BESIDE }
  return after && after.width > before.width ? after : before
}

export const nodeElement = (graph: CanvasGraph, nodeId: string) =>
  graph.vueFlowRef.value?.querySelector<HTMLElement>(`.vue-flow__node[data-id="${CSS.escape(nodeId)}"]`)

import { nextTick } from 'vue'
import type { CanvasViewport } from '#creative-core/canvas-document'
import { boundingBox } from '#renderer/canvas/core/groups/group-frames'
import { selectOnly, type CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { canvasBars } from '#renderer/canvas/core/graph/canvas-bars'
import { freeHorizontalLanes } from '#renderer/canvas/core/graph/free-lanes'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import type { Box } from '#renderer/canvas/core/graph/box'
import { isInChat } from '#renderer/keys'
import { TEXT_ENTRY } from '#renderer/kit'
import { isEditingBeside } from './open-editors.ts'

/** What stays free above nodes for their titles, which stay as large from afar, and for some air; in pixels. */
const TITLE = 36
const AIR = 16

export type ShowOptions = {
  /** Moves the view no more than it takes to see all; else they come into its middle, as large as they fit. */
  gently?: boolean
  /** Only moves the view, also where they don't fit. */
  keepZoom?: boolean
  duration?: number
  /** Room for a panel that is yet to open below them, in pixels of the screen. */
  panelHeight?: number
  /** Who has asked for it in the chat is led there; who is at work on the canvas keeps what they have chosen. */
  byAgent?: boolean
  /** What a tool has laid around them, which is to be seen in their place. It wants no toolbar above it. */
  frame?: Box
}

/**
 * Selects just these nodes and brings them into view, with the tools that open around a single one. Gives whether
 * they are there to be seen.
 */
export function showNodes(graph: CanvasGraph, nodeIds: readonly string[], options?: ShowOptions) {
  selectOnly(
    graph,
    nodeIds.map(graph.findNode).filter(node => node !== undefined),
  )
  graph.nodesSelectionActive.value = false
  return bringIntoView(graph, nodeIds, options)
}

/**
 * Shows what a tool of the node `madeBy` has made. That may have taken minutes: who writes on the canvas by then, or has
 * an editor open at another node, goes on with that. Without their field, the next letters would press shortcuts; an
 * editor would close, with all that is set in it.
 */
export async function showMade(
  graph: CanvasGraph,
  madeBy: string,
  nodeIds: readonly string[],
  options?: ShowOptions,
) {
  await nextTick() // the tool's own fields are gone
  if (isEditingBeside(graph, madeBy)) return
  if (options?.byAgent && hasChosen(graph, madeBy)) return showToUser(graph, nodeIds)
  const field = document.activeElement?.closest(TEXT_ENTRY)
  if (field && graph.vueFlowRef.value?.contains(field)) return
  if (options?.byAgent) nodeIds.forEach(id => openedByAgents.add(id))
  await showNodes(graph, nodeIds, options)
}

const openedByAgents = new Set<string>()

/** Whether the user goes on with a selected node: from the chat, with none that an agent works at or has opened. */
const hasChosen = (graph: CanvasGraph, madeBy: string) =>
  graph.getSelectedNodes.value.some(({ id }) => !isInChat() || (id !== madeBy && !openedByAgents.has(id)))

/**
 * Brings what agents have made into view, unless the user is at work on the canvas. It isn't selected: that would take
 * the keys from where the user types.
 */
export function showToUser(graph: CanvasGraph, nodeIds: readonly string[]) {
  const view = graph.vueFlowRef.value
  const isAtWork = document.hasFocus() && view?.contains(document.activeElement)
  if (!isAtWork && !view?.closest('[inert]')) void bringIntoView(graph, nodeIds, { gently: true })
}

/** Moves the view until the nodes can be seen, without selecting them. */
export async function bringIntoView(
  graph: CanvasGraph,
  nodeIds: readonly string[],
  { gently = false, keepZoom = false, duration = 300, panelHeight = 0, frame }: ShowOptions = {},
) {
  await Promise.allSettled(nodeIds.map(id => waitForNodeBody(graph, id))) // one that can't be drawn is shown too
  await nextTick()
  const elements = nodeIds.map(id => nodeElement(graph, id))
  if (!elements.length || !elements.every(element => element?.offsetWidth)) return false

  const boxes = elements.map((element, index) => {
    const { offsetWidth: width, offsetHeight: height } = element!
    return { ...graph.findNode(nodeIds[index])!.computedPosition, width, height }
  })
  const panel = graph.vueFlowRef.value!.querySelector('.node-panel')?.getBoundingClientRect().height ?? 0
  const view = graph.dimensions.value
  const { rail, canvases, controls } = canvasBars(graph).value
  const lane = freeHorizontalLanes(graph.vueFlowRef.value!, rail)
  const below = controls.height + AIR + Math.max(panel, panelHeight)
  // A single node's toolbar may open only later, once there is something to work on. It's as high as the other bars.
  const toolbar = canvases.height - 20
  const least = view.height / 5
  const tight = view.height - canvases.height - toolbar - TITLE - below < least
  const withToolbar = !tight || graph.vueFlowRef.value!.querySelector('.node-toolbar')
  const above = canvases.height + (frame ? 0 : TITLE + (withToolbar ? toolbar : 0))
  const room = {
    x: lane.left,
    width: Math.max(100, lane.width),
    y: above,
    height: Math.max(least, view.height - above - below),
  }
  const viewport = graph.viewport.value
  const minZoom = keepZoom ? viewport.zoom : graph.minZoom.value
  const target = viewOn(frame ?? boundingBox(boxes), room, viewport, { gently, minZoom })
  if (target) await graph.setViewport(target, { duration })
  return true
}

/** The view that shows a box in a part of the screen, never enlarged; nothing where it may stay as it is. */
export function viewOn(
  box: Box,
  room: Box,
  viewport: CanvasViewport,
  { gently, minZoom }: { gently: boolean; minZoom: number },
): CanvasViewport | undefined {
  const fitting = Math.min(gently ? viewport.zoom : 1, room.width / box.width, room.height / box.height)
  const zoom = Math.max(minZoom, fitting)
  const place = (axis: 'x' | 'y', side: 'width' | 'height') => {
    const free = room[side] - box[side] * zoom
    const shrunk = box[side] * (viewport.zoom - zoom)
    const now = box[axis] * viewport.zoom + viewport[axis] - room[axis] + shrunk / 2
    const within = gently ? Math.max(0, Math.min(now, free)) : free / 2
    return room[axis] + within - box[axis] * zoom
  }
  const target = { x: place('x', 'width'), y: place('y', 'height'), zoom }
  const stays = target.x === viewport.x && target.y === viewport.y && zoom === viewport.zoom
  return stays ? undefined : target
}

export const nodeElement = (graph: CanvasGraph, nodeId: string) =>
  graph.vueFlowRef.value?.querySelector<HTMLElement>(nodeSelector(nodeId))
export const nodeSelector = (nodeId: string) => `.vue-flow__node[data-id="${CSS.escape(nodeId)}"]`

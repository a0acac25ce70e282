import { shallowReactive } from 'vue'
import type { Box, Size } from '#renderer/canvas/core/graph/box'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { freeLane, intoLane, type Lane } from '#renderer/canvas/core/graph/free-lanes'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

/** The chosen node on the screen, and what opens around it, in pixels of the view. */
export type ToolScene = {
  card: Box
  zoom: number
  view: Size
  rtl: boolean
  /** Where nothing floats over the canvas. */
  lane?: Lane
  /** How far the list of canvases reaches along the view's upper edge: with every canvas a little further. */
  canvases?: number
  toolbar?: Size
  panel?: Size & PanelWishes
}

export type PanelWishes = {
  /** How far something reaches out of the card's lower edge, in the canvas's units. */
  offset?: number
  /** It rises as far as it takes to be seen whole, also above the card. */
  whole?: boolean
}

const MARGIN = 12
const GAP = 16
/** What a short list of canvases, the rail and the controls take at the edges, with the margin around them. */
const CANVASES = { width: 400, height: 64 }
const RAIL = 88
const CONTROLS = { width: 440, height: 64 }

/** In so narrow a view the toolbar stands at its top and the panel at its bottom, wherever the node is. */
export const isNarrow = (view: Size) => view.width <= 700

/** How large toolbar and panel may be. */
export const toolRoom = (view: Size): Size => ({
  width: view.width - 2 * (isNarrow(view) ? MARGIN : RAIL),
  height: view.height - CANVASES.height - CONTROLS.height,
})

/** The sizes of the toolbar and the panel that are open: each keeps out of the other's way. */
export const openTools = perCanvas('openNodeTools', () =>
  shallowReactive<Pick<ToolScene, 'toolbar' | 'panel'>>({}),
)

export function toolScene(graph: CanvasGraph, { computedPosition: at, dimensions }: GraphNode): ToolScene {
  const { x, y, zoom } = graph.viewport.value
  const [width, height] = [dimensions.width * zoom, dimensions.height * zoom]
  const card = { x: x + at.x * zoom, y: y + at.y * zoom, width, height }
  return {
    card,
    zoom,
    view: graph.dimensions.value,
    rtl: document.dir === 'rtl',
    lane: freeLane(graph).value,
    ...openTools(graph),
  }
}

/** Above the title. Without room there it goes below the card, and onto it only where nothing else is left. */
export function placeNodeToolbar(scene: ToolScene) {
  const {
    card,
    zoom,
    view,
    canvases = CANVASES.width,
    toolbar: size = { width: 0, height: 0 },
    panel,
  } = scene
  const { left, fromStart } = centred(scene, size)
  if (isNarrow(view)) return { left, top: CANVASES.height, below: false }
  const highest = fromStart < canvases ? CANVASES.height : MARGIN
  const above = card.y - titleHeight(zoom) - size.height
  const under = lowerEdge(scene) + GAP / 2
  const fits = under + size.height + (panel ? GAP + panel.height : 0) <= view.height - CONTROLS.height
  const below = highest + size.height > card.y && fits
  if (below) return { left, top: Math.max(highest, under), below }
  // a panel that goes neither below nor above the card lies on it, and the toolbar keeps above that
  const panelIsAbove = panel && !panel.whole && above - GAP - panel.height >= CANVASES.height
  const lowest = panel && !panelIsAbove ? lowestPanel(scene, panel) - GAP / 2 - size.height : Infinity
  return { left, top: Math.max(highest, Math.min(above, lowest)), below }
}

/** From afar and from close by, the title stays about as large. */
const titleHeight = (zoom: number) => 36 * Math.max(0.85, Math.min(zoom, 1.5))

/** Below the node, and over it as far as it takes to stay in the view. Near the view's lower edge it goes above. */
export function placeNodePanel(scene: ToolScene) {
  const { card, zoom, view, toolbar, panel } = scene
  const size = panel ?? { width: 0, height: 0 }
  const { left } = centred(scene, size)
  const lowest = lowestPanel(scene, size)
  if (isNarrow(view)) return { left, top: Math.max(CANVASES.height, lowest) }
  const bar = toolbar && placeNodeToolbar(scene)
  const below = Math.min(lowerEdge(scene) + GAP + (bar?.below ? toolbar!.height : 0), lowest)
  if (below >= card.y && !panel?.whole) return { left, top: below }
  const above = (bar?.top ?? card.y - titleHeight(zoom)) - GAP - size.height
  const wanted = panel?.whole || above < CANVASES.height ? below : above
  return { left, top: Math.max(CANVASES.height, wanted) }
}

function lowestPanel(scene: ToolScene, size: Size) {
  const { fromStart } = centred(scene, size)
  return scene.view.height - size.height - (fromStart < CONTROLS.width ? CONTROLS.height : MARGIN)
}

const lowerEdge = ({ card, zoom, panel }: ToolScene) => card.y + card.height + (panel?.offset ?? 0) * zoom

function centred({ card, view, rtl, lane }: ToolScene, { width }: Size) {
  const margin = isNarrow(view) ? MARGIN : RAIL
  const middle = isNarrow(view) ? view.width / 2 : card.x + card.width / 2
  const left = Math.max(
    margin,
    Math.min(intoLane(middle - width / 2, width, lane), view.width - margin - width),
  )
  return { left, fromStart: rtl ? view.width - left - width : left }
}

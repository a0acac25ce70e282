import { shallowReactive } from 'vue'
import type { Box, Size } from '#renderer/canvas/core/graph/box'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { canvasBars, type CanvasBars } from '#renderer/canvas/core/graph/canvas-bars'
import { freeLane, type Lane } from '#renderer/canvas/core/graph/free-lanes'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

/** The chosen node on the screen, and what opens around it, in pixels of the view. */
export type ToolScene = {
  card: Box
  zoom: number
  view: Size
  rtl: boolean
  /** Where nothing floats over the canvas. */
  lane?: Lane
  bars: CanvasBars
  toolbar?: Size
  panel?: Size & PanelWishes
}

export type PanelWishes = {
  /** How far something reaches out of the card's lower edge, in the canvas's units. */
  offset?: number
  /** It rises as far as it takes to be seen whole, also above the card. */
  whole?: boolean
}

const CLOSED: Size & PanelWishes = { width: 0, height: 0 }
const MARGIN = 12
const GAP = 16
/** In less, nothing can be worked with. */
const LEAST_WIDTH = 240

/** In so narrow a view the toolbar stands at its top and the panel at its bottom, wherever the node is. */
export const isNarrow = (view: Size) => view.width <= 700

/** How large toolbar and panel may be, the panel beside the toolbar. */
export const toolRoom = ({ toolbar = CLOSED, ...scene }: ToolScene): Size => ({
  width: toolLane(scene).width,
  height:
    scene.view.height -
    scene.bars.canvases.height -
    scene.bars.controls.height -
    (toolbar.height && toolbar.height + GAP / 2),
})

/** From side to side, beside the rail and whatever else floats over the canvas, unless that leaves too little. */
function toolLane({ view, rtl, lane, bars }: ToolScene): Lane {
  const whole = { left: rtl ? MARGIN : bars.rail, width: view.width - bars.rail - MARGIN }
  const left = Math.max(whole.left, lane?.left ?? 0)
  const right = Math.min(whole.left + whole.width, lane ? lane.left + lane.width : Infinity)
  return right - left < LEAST_WIDTH ? whole : { left, width: right - left }
}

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
    bars: canvasBars(graph).value,
    ...openTools(graph),
  }
}

/**
 * The toolbar goes above the title and the panel below the card. Without room there, either goes to the card's other
 * side. The panel may lie on up to half of the card, and on more only where nothing else is left.
 */
export function placeNodeTools(scene: ToolScene) {
  const { card, zoom, view, toolbar = CLOSED, panel = CLOSED } = scene
  const { canvases, controls } = scene.bars
  const [bar, sheet] = [centred(scene, toolbar), centred(scene, panel)]
  const underPanel = sheet.fromStart < controls.width ? controls.height : MARGIN
  const lowest = Math.max(canvases.height, view.height - panel.height - underPanel)
  const at = (toolbarTop: number, panelTop: number) => ({
    toolbar: { left: bar.left, top: toolbarTop },
    panel: { left: sheet.left, top: panelTop },
  })
  if (isNarrow(view)) return at(canvases.height, lowest)

  const highest = bar.fromStart < canvases.width ? canvases.height : MARGIN
  const above = card.y - titleHeight(zoom) - toolbar.height
  const under = card.y + card.height + (panel.offset ?? 0) * zoom + GAP / 2
  const both = toolbar.height + (panel.height && GAP + panel.height)
  const next = Math.max(highest, under)
  if (highest + toolbar.height > card.y && next + both <= view.height - controls.height)
    return at(next, next + toolbar.height + GAP / 2)

  const below = Math.min(under + GAP / 2, lowest)
  const aboveBoth = above - GAP - panel.height
  if (below < card.y + card.height / 2 && aboveBoth >= canvases.height && !panel.whole)
    return at(above, aboveBoth)
  return at(Math.max(highest, Math.min(above, below - GAP / 2 - toolbar.height)), below)
}

/** From afar and from close by, the title stays about as large. */
const titleHeight = (zoom: number) => 36 * Math.max(0.85, Math.min(zoom, 1.5))

function centred(scene: ToolScene, { width }: Size) {
  const { card, view, rtl } = scene
  const lane = toolLane(scene)
  const middle = isNarrow(view) ? lane.left + lane.width / 2 : card.x + card.width / 2
  const left = Math.max(lane.left, Math.min(middle - width / 2, lane.left + lane.width - width))
  return { left, fromStart: rtl ? view.width - left - width : left }
}

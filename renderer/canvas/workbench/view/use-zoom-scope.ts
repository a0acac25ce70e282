import { useDebounceFn } from '@vueuse/core'
import { onScopeDispose, watch, watchEffect, type Ref } from 'vue'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { markZoom, zoomMarksOf } from '#renderer/canvas/core/graph/zoom-marks'

/** Styling a thousand ports anew takes longer than a frame, so it waits until the zoom has come to rest. */
const SETTLE_MS = 80
/** How many nodes are styled anew in one frame; from afar, there may be hundreds. */
const MOST_A_FRAME = 48
const FROM_AFAR = 0.4

/** Elements on the canvas that size themselves by its zoom. */
const ZOOMED = ['.node-port', '.media-meta', '.zoomed']
/** A new zoom takes a rule that no node in sight follows. The third is for one that comes before all follow the last. */
const TURNS = ['0', '1', '2']

try {
  CSS.registerProperty({ name: '--canvas-zoom', syntax: '<number>', inherits: false, initialValue: '1' })
} catch {
  // this file was loaded anew while developing
}
let scopes = 0

/**
 * Tells titles, ports and frames their canvas's zoom, as `--canvas-zoom`. Only they are styled anew when it changes:
 * a variable on the canvas itself would reach everything in every node. Nodes that are seen from afar bear
 * `data-from-afar`. What is nearest to the middle of the view comes first.
 */
export function useZoomScope(element: Readonly<Ref<HTMLElement | null>>, graph: CanvasGraph) {
  const name = `canvas-${++scopes}`
  const marks = zoomMarksOf(graph)
  // a sheet for each, since a change to one may have all styled anew that the sheet reaches
  const sheets = TURNS.map(turn => {
    const sheet = new CSSStyleSheet()
    const node = `[data-zoom-scope='${name}'] .vue-flow__node[data-zoom-turn='${turn}']`
    const parts = ZOOMED.map(part => `${node}:not([data-out-of-sight]) ${part}`)
    sheet.insertRule(`${[...parts, `${node}[data-by-keyboard]`].join(', ')} { --canvas-zoom: 1 }`)
    return sheet
  })
  const tell = (sheet: CSSStyleSheet) =>
    (sheet.cssRules[0] as CSSStyleRule).style.setProperty('--canvas-zoom', String(zoom()))
  document.adoptedStyleSheets.push(...sheets)
  let frame = 0
  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => !sheets.includes(sheet))
  })
  watchEffect(() => element.value?.setAttribute('data-zoom-scope', name))

  const zoom = () => graph.viewport.value.zoom || 1
  const nodes = () => [...(element.value?.querySelectorAll<HTMLElement>('.vue-flow__node') ?? [])]
  const isSeen = ({ dataset }: HTMLElement) => dataset.outOfSight === undefined

  function settle() {
    const followers = TURNS.map(turn =>
      nodes().filter(node => isSeen(node) && node.dataset.zoomTurn === turn),
    )
    const fewest = Math.min(...followers.map(({ length }) => length))
    const turn = followers.findIndex(({ length }) => length === fewest)
    tell(sheets[turn]!)
    Object.assign(marks, { turn: TURNS[turn], fromAfar: zoom() < FROM_AFAR })
    element.value?.toggleAttribute('data-thick-wires', marks.fromAfar)
    markNext()
  }

  function markNext() {
    const late = nodes().filter(
      node =>
        (isSeen(node) && node.dataset.zoomTurn !== marks.turn) ||
        node.hasAttribute('data-from-afar') !== marks.fromAfar,
    )
    for (const node of nearestFirst(late).slice(0, MOST_A_FRAME)) markZoom(node, marks)
    if (late.length > MOST_A_FRAME) frame = requestAnimationFrame(markNext)
    else sheets.filter((_, turn) => TURNS[turn] !== marks.turn).forEach(tell) // for what comes into sight
  }

  const settleSoon = useDebounceFn(settle, SETTLE_MS)
  watch(
    zoom,
    () => {
      cancelAnimationFrame(frame)
      void settleSoon()
    },
    { immediate: true },
  )
}

function nearestFirst(nodes: readonly HTMLElement[]) {
  const distance = (node: HTMLElement) => {
    const { x, y, width, height } = node.getBoundingClientRect()
    return Math.hypot(x + width / 2 - innerWidth / 2, y + height / 2 - innerHeight / 2)
  }
  const far = new Map(nodes.map(node => [node, distance(node)]))
  return nodes.toSorted((one, other) => far.get(one)! - far.get(other)!)
}

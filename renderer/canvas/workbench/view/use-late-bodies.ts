import { nextTick, onScopeDispose, watch } from 'vue'
import { canvasTree } from '#creative-core/canvas-groups'
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import type { CanvasRecords } from '#renderer/canvas/core/graph/canvas-records'
import { isActiveNode } from '#renderer/canvas/core/graph/document-views'
import { distance } from '#renderer/canvas/core/graph/sight'
import { useViewMoves } from '#renderer/canvas/core/graph/use-view-moves'
import { lateBodies } from '#renderer/canvas/core/node/node-bodies'
import { nodeEventsOf } from '#renderer/canvas/core/node/node-events'
import { nodeBox } from '#renderer/canvas/editing/placing/place-beside'
import { lateFrame } from '#renderer/canvas/node-kit/frame/late-frames'
import { nextTurn } from '#renderer/page'
import { isNear, lateTurns } from './late-turns.ts'

/** Bodies that are needed are made for so long at a time; the page turns to the user in between. */
const SLICE_MS = 8
/** The others take longer turns, since the whole canvas is laid out anew after each. */
const IDLE_SLICE_MS = 24
/** How long a canvas that is opened or left keeps the bodies that it could do without. */
const REST_AFTER_MS = 5 * 60_000

export type LateBodiesOptions = {
  records: CanvasRecords
  isOpen: () => boolean
  inFront: () => boolean
  /** The user drags or moves something. */
  interacting: () => boolean
}

const viewOf = ({ viewport, dimensions }: CanvasGraph) => ({ ...viewport.value, ...dimensions.value })

/** Before the nodes of a canvas are drawn: those far from the view that can do without get their bodies later. */
export function postponeBodies(graph: CanvasGraph) {
  const { positionOf } = canvasTree(graph.nodes.value)
  const view = viewOf(graph)
  const textSize = parseFloat(getComputedStyle(document.documentElement).fontSize)
  for (const node of graph.nodes.value) {
    const frame = lateFrame(node, textSize)
    if (frame && !isNear({ ...positionOf(node), ...frame }, view)) lateBodies(graph).away.set(node.id, frame)
  }
}

/**
 * In a canvas's view: brings the bodies that nodes do without, soon where they are needed and the others while the page
 * has nothing else to do. A canvas that has long been behind others gives up again what it can do without.
 */
export function useLateBodies(
  graph: CanvasGraph,
  { records, isOpen, inFront, interacting }: LateBodiesOptions,
) {
  const { away, asked, calls } = lateBodies(graph)
  const viewMoves = useViewMoves(graph)
  let known: ReturnType<typeof lateTurns> | undefined
  let bringing = false
  let idle = 0
  /** Nobody has needed the canvas for long: bodies come only where they are asked for. */
  let rests = false
  let resting: ReturnType<typeof setTimeout> | undefined
  let gone = false
  onScopeDispose(() => {
    gone = true
    clearTimeout(resting)
    cancelIdleCallback(idle)
  })

  function bring(id: string) {
    away.delete(id)
    asked.delete(id)
  }

  const turns = () => (known = known?.now.length || known?.later.length ? known : readTurns())
  function readTurns() {
    const late = [...away.keys()].flatMap(id => {
      const node = graph.findNode(id)
      if (node && !node.hidden)
        return { id, box: nodeBox(node), asked: asked.has(id), selected: node.selected }
      if (node || isOpen()) bring(id) // while the canvas opens, not all nodes are there
      return []
    })
    return lateTurns(late, viewOf(graph))
  }

  async function bringSome(next: () => string | undefined, time = SLICE_MS) {
    const end = performance.now() + time
    for (let id = next(); id !== undefined; id = performance.now() < end ? next() : undefined) {
      bring(id)
      await nextTick()
    }
  }

  async function bringNeeded() {
    if (bringing) return
    bringing = true
    while (!gone && turns().now.length) {
      await (viewMoves.value ? nextFrame() : nextTurn())
      await bringSome(() => turns().now.shift())
    }
    bringing = false
    bringOthers()
  }

  function bringOthers() {
    const mayCome = () => !gone && !rests && isOpen() && !viewMoves.value && !interacting()
    if (idle || !away.size || !mayCome()) return
    idle = requestIdleCallback(
      async deadline => {
        const next = () => (mayCome() ? turns().later.shift() : undefined)
        await bringSome(next, Math.max(IDLE_SLICE_MS, deadline.timeRemaining()))
        idle = 0
        bringOthers()
      },
      { timeout: 1000 },
    )
  }

  function look() {
    known = undefined
    if (away.size) void bringNeeded()
  }
  watch([graph.viewport, graph.dimensions, graph.getSelectedNodes, isOpen, viewMoves, interacting], look)
  watch(calls, () => {
    rests = false
    look()
  })
  records.onChange(() => {
    if (!isOpen()) return
    for (const id of away.keys()) {
      const node = graph.findNode(id)
      if (node && !lateFrame(node)) bring(id) // it has got a job, for one
    }
    look() // a command or an agent may have moved some into the view
  })

  watch(
    inFront,
    now => {
      clearTimeout(resting)
      if (!now) return restLater()
      rests = false
      known = undefined
      const view = viewOf(graph)
      // what the user sees is there with the first frame
      for (const id of away.keys()) {
        const node = graph.findNode(id)
        if (node && distance(nodeBox(node), view) <= 0) bring(id)
      }
      look()
    },
    { immediate: true },
  )

  function restLater() {
    const before = calls.value
    const isUnused = () => !gone && !inFront() && calls.value === before
    resting = setTimeout(async () => {
      if (isUnused()) await giveUpBodies(isUnused)
      if (!gone && !inFront()) restLater()
    }, REST_AFTER_MS)
  }

  async function giveUpBodies(isUnused: () => boolean) {
    rests = true
    for (const node of [...graph.nodes.value]) {
      await nextTurn()
      if (!isUnused()) return
      const { width, height } = node.dimensions
      const isFree = lateFrame(node) && !node.hidden && !isActiveNode(graph, node) && width > 0
      if (isFree && !away.has(node.id) && nodeEventsOf(graph, node.id).emit('rest'))
        away.set(node.id, { width, height })
    }
  }
}

/** A window that is hidden draws none. */
const nextFrame = () =>
  new Promise<unknown>(resolve => {
    requestAnimationFrame(resolve)
    setTimeout(resolve, 100)
  })

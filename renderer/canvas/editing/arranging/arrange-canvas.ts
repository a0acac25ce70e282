/*
 * Computes a new layout for the outermost nodes and groups in a worker, then moves them and fits
 * the view. Sizes are measured first because the layout works from them. The answer holds copies
 * of the old positions, from which the caller can take the move back.
 */
import { nextTick } from 'vue'
import { failure } from '#contracts/errors'
import type { CanvasPoint } from '#creative-core/canvas-document'
import { canvasTree } from '#creative-core/canvas-groups'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { measureNodes } from '#renderer/canvas/core/node/measure-nodes'
import { settleTexts } from '#renderer/canvas/editing/texts/settle-texts'
import { assertArrangeable, assertNewPlace, assertPlace } from './arrange-nodes.ts'
import type { LayoutRequest } from './layout-worker.ts'

/** Lays out the whole canvas along its edges and shows all of it. Groups move as one. */
export async function arrangeCanvas(graph: CanvasGraph, signal?: AbortSignal) {
  await settleTexts(graph, signal)
  await measureNodes(graph)
  signal?.throwIfAborted()

  const { groupsAround } = canvasTree(graph.nodes.value)
  // Edges of nodes inside groups are lifted to the group that moves: a wire from a node in group G
  // to a node in group H counts as G to H, and one within G is dropped.
  const outermost = (id: string) => {
    const node = graph.findNode(id)
    return node && (groupsAround(node).at(-1) ?? node)
  }
  const nodes = graph.nodes.value.filter(node => !groupsAround(node).length)
  // The numbers are copied now, so the later move can't change them.
  const snapshot = nodes.map(({ id, position: { x, y } }) => ({ id, position: { x, y } }))
  if (nodes.length) {
    for (const node of nodes) {
      assertArrangeable(node)
      assertPlace(node)
    }
    const edges = graph.edges.value.flatMap(({ source, target }) => {
      const [from, to] = [outermost(source), outermost(target)]
      return from && to && from !== to ? [{ source: from.id, target: to.id }] : []
    })
    const { width, height } = graph.dimensions.value
    // Width to height, kept between 0.75 and 2: a view of 3000 by 1000 gives 2, one of 500 by 1000
    // gives 0.75. A view without a size gets 1.6.
    const shape = width && height ? Math.min(Math.max(width / height, 0.75), 2) : 1.6
    const places = await layOut({ nodes: nodes.map(layoutNode), edges, shape }, signal)
    // The user may have deleted or replaced a node while the worker ran; this fails before
    // anything has moved.
    if (nodes.some(node => graph.findNode(node.id) !== node))
      throw failure('节点已变化，请重新选择后整理', 409)
    move(nodes, places)
    await nextTick()
    signal?.throwIfAborted()
    await graph.fitView({ padding: 0.25, maxZoom: 1 })
    signal?.throwIfAborted()
  }
  return { snapshot, viewport: { ...graph.viewport.value }, arrangedNodeIds: nodes.map(({ id }) => id) }
}

/** Beside the page, which goes on while many nodes are laid out. */
async function layOut(request: LayoutRequest, signal?: AbortSignal) {
  const worker = new Worker(new URL('./layout-worker.ts', import.meta.url), { type: 'module' })
  try {
    return await new Promise<ReadonlyMap<string, CanvasPoint>>((resolve, reject) => {
      worker.onmessage = ({ data }) => resolve(data)
      worker.onerror = () => reject(failure('整理画布失败', 500))
      // No wait lies between the last abort check and this line, so listening for the event is
      // enough.
      signal?.addEventListener('abort', () => reject(signal.reason), { once: true })
      worker.postMessage(request)
    })
  } finally {
    // Also ends a layout that is still running when the signal aborts.
    worker.terminate()
  }
}

const layoutNode = ({ id, dimensions: { width, height } }: GraphNode) => ({ id, width, height })

/** The corner of the canvas stays where it is. */
function move(nodes: readonly GraphNode[], places: ReadonlyMap<string, CanvasPoint>) {
  // Places are offsets from the old top left corner: with nodes at x 100 and 300, a place at x 40
  // becomes 140.
  const left = Math.min(...nodes.map(({ position }) => position.x))
  const top = Math.min(...nodes.map(({ position }) => position.y))
  const moves = nodes.map(node => {
    const { x, y } = places.get(node.id)!
    return { node, to: { x: left + x, y: top + y } }
  })
  // Every target is checked before the first node moves, so a refusal leaves all positions as they
  // were.
  for (const { node, to } of moves) assertNewPlace(node, to)
  for (const { node, to } of moves) node.position = to
}

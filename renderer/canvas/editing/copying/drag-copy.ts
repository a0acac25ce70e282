import { nextTick } from 'vue'
import { canvasTree } from '#creative-core/canvas-groups'
import type { OpenCanvas } from '#renderer/canvas/core/commands/canvas-command'
import { runAlone } from '#renderer/canvas/core/commands/run-alone'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { selectNodes } from '#renderer/canvas/core/graph/select-nodes'
import { showErrorToast } from '#renderer/kit'
import { dropIntoGroups } from '#renderer/canvas/editing/groups/drop-into-groups'
import { duplicateNodes } from './duplicate-nodes.ts'

export type DragCopy = ReturnType<typeof startDragCopy>

/** Turns a drag into one of copies: they follow the pointer, and the nodes stay where they are. */
export function startDragCopy(
  { graph, history, settings, signal: canvasSignal }: OpenCanvas,
  dragged: readonly GraphNode[],
  withEdges: boolean,
) {
  const signal = canvasSignal()
  const roots = canvasTree(graph.nodes.value).topLevel(dragged)
  const starts = new Map(roots.map(({ id, position: { x, y } }) => [id, { x, y }]))
  const targets = new Map(starts)
  const copies = new Map<string, GraphNode>()
  const released = Promise.withResolvers<void>()
  let running: Promise<unknown> | undefined

  function placeCopies() {
    for (const [id, copy] of copies)
      Object.assign(copy, { position: { ...targets.get(id)! }, dragging: true })
  }

  async function run() {
    for (const node of roots) node.dragging = false // or they couldn't be copied
    const { ids, rootIds } = await duplicateNodes(graph, roots, { signal, withEdges, positions: targets })
    for (const { id } of roots) copies.set(id, graph.findNode(ids.get(id))!)
    placeCopies()
    // a selected node lies above others, and its panel would cover the copy
    if (roots.some(({ selected }) => selected)) await selectNodes(graph, rootIds)
    await released.promise
    for (const copy of copies.values()) copy.dragging = false
    await nextTick()
    signal.throwIfAborted()
    dropIntoGroups(graph, [...copies.values()])
  }

  return {
    /** After each step of the drag, which has moved the nodes themselves. */
    update() {
      for (const node of roots) {
        targets.set(node.id, { ...node.position })
        node.position = { ...starts.get(node.id)! }
        node.dragging = false
      }
      placeCopies()
      running ??= runAlone({ settings }, 'duplicate', () => history.batch(run)).catch(error => {
        if (!signal.aborted) showErrorToast(error, '拖动复制失败')
      })
    },
    finish: released.resolve,
  }
}

/*
 * Keeps, for each canvas, guards that can veto the removal of nodes; they are asked one after
 * another, and the first that fails ends the round.
 */
import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { perCanvas } from '#renderer/canvas/core/graph/per-canvas'

/** Asked before nodes leave the canvas; refuses by failing. */
export type NodeDeletionGuard = (nodeIds: readonly string[], signal?: AbortSignal) => unknown

const guardsOf = perCanvas('nodeDeletionGuards', () => new Set<NodeDeletionGuard>())

export function addNodeDeletionGuard(graph: CanvasGraph, guard: NodeDeletionGuard) {
  guardsOf(graph).add(guard)
  return () => void guardsOf(graph).delete(guard)
}

/**
 * `askToLeave` calls this before and after the delete handlers, so a guard may be asked twice.
 */
export async function runNodeDeletionGuards(
  graph: CanvasGraph,
  nodeIds: readonly string[],
  signal?: AbortSignal,
) {
  signal?.throwIfAborted()
  if (!nodeIds.length) return
  // The copy keeps guards that come or go during a wait out of this round.
  for (const guard of [...guardsOf(graph)]) {
    await guard(nodeIds, signal)
    signal?.throwIfAborted()
  }
}

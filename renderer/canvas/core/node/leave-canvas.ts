import type { CanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { stillWorking } from '#renderer/generation'
import { runNodeDeletionGuards } from './deletion-guards.ts'
import { nodeEventsOf } from './node-events.ts'

export type Leaving = {
  /** Jobs that may end with their nodes; one that may cost something only when the user has agreed. */
  ending: 'none' | 'free' | 'any'
  signal?: AbortSignal
  /** Waits, and fails when the canvas has changed meanwhile. */
  step?: (wait: Promise<void>) => Promise<void>
}

/**
 * Nodes that are about to leave the canvas put away what they hold, or refuse. Jobs are asked after before anything
 * is stopped.
 */
export async function askToLeave(
  graph: CanvasGraph,
  ids: readonly string[],
  { ending, signal, step = wait => wait }: Leaving,
) {
  const jobs = endingJobs(graph, ids)
  if (ending === 'none' ? jobs.length : ending === 'free' && jobs.some(job => job !== 'free'))
    throw stillWorking()
  await step(runNodeDeletionGuards(graph, ids, signal))
  for (const id of ids) await step(nodeEventsOf(graph, id).emit('delete'))
  await step(runNodeDeletionGuards(graph, ids, signal))
}

/** What would end if these nodes left now. Fails where one can't leave. */
export const endingJobs = (graph: CanvasGraph, ids: readonly string[]) =>
  ids.flatMap(id => nodeEventsOf(graph, id).emit('leave'))

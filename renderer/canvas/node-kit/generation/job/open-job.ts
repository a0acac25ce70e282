import { shallowReactive } from 'vue'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'

/** Jobs that another account has ordered, as far as their nodes have heard. */
const othersJobs = shallowReactive(new Set<string>())

/**
 * The id of the job that a node waits for. Nobody waits for another account's: its node can be used again or removed,
 * and the result stays in that account's history.
 */
export const openJobOf = ({ data }: Pick<GraphNode, 'data'>) =>
  openJob(data.taskRequestId as string | undefined)

/** The same for a job that is noted elsewhere. */
export const openJob = (id?: string) => (id && !othersJobs.has(id) ? id : undefined)

export const noteOthersJob = (id: string) => void othersJobs.add(id)

/** Whoever is signed in now may be the one who ordered it. */
export const forgetOthersJob = (id: unknown) => void othersJobs.delete(String(id))

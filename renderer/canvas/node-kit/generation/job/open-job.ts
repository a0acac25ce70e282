import { shallowReactive } from 'vue'
import { recordOf, type JsonRecord } from '#contracts/json'
import { clearCanvasMediaTask } from '#creative-core/canvas-media'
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

/**
 * Notes a job in the data of a node, or in a part of its remake, with all that is the job's own. Where it takes the place
 * of another account's, which is paid for, that one is kept as well.
 */
export function noteJob(data: JsonRecord, job: JsonRecord & { taskRequestId: string }) {
  if (data.taskRequestId && !openJob(data.taskRequestId as string)) {
    const fields = [...Object.keys(job), 'replacedTask']
    data.replacedTask = Object.fromEntries(fields.map(field => [field, data[field]]))
  }
  Object.assign(data, job)
}

/** The job has ended without a result: the one whose place it had taken is back, for its owner. */
export function dropJob(data: JsonRecord, id: string) {
  if (data.taskRequestId !== id) return
  const replaced = recordOf(data.replacedTask)
  clearCanvasMediaTask(data, id)
  if (replaced.taskRequestId) noteOthersJob(String(replaced.taskRequestId))
  Object.assign(data, replaced)
}

import { until } from '@vueuse/core'
import { watchEffect } from 'vue'
import { failure } from '#contracts/errors'
import { isWaiting, phaseOf } from '#contracts/generation/generation-rules'
import { msg } from '#contracts/i18n/message'
import { recordOf } from '#contracts/json'
import { pause } from '#contracts/pause'
import type { CanvasGraph, GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { canvasNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { totalPoints } from '#renderer/canvas/node-kit/generation/job/held-quote'
import { openJobOf } from '#renderer/canvas/node-kit/generation/job/open-job'
import { cancelJobs, readVideoJob } from '#renderer/generation'
import { listText, translateUi } from '#renderer/i18n'
import { askToConfirm, splitCredits } from '#renderer/kit'

/** More than it takes over a line that works. */
const CANCELLED_MS = 8000

/** Whoever looks after a job has the service asked; by then there is word of what has begun just now. */
const NEWS_MS = 300

/**
 * Cancels all that one press has ordered. What still waits is free, and isn't left to begin while the user reads; what
 * has begun is paid for in any case, so they decide. What it gives then waits until all of it has ended, and fails with
 * the names of those that may go on.
 */
export async function cancelBatch(graph: CanvasGraph, batchId: unknown, signal: AbortSignal) {
  const tools = canvasNodeTools(graph)
  const ends: Promise<unknown>[] = []
  const left: string[] = []

  /** How all of it stands; a node that has yet to order, or is done, has no job. */
  const look = () =>
    Promise.all(
      graph.nodes.value
        .filter(({ data }) => data.batchId === batchId)
        .map(async node => {
          const id = openJobOf(node)
          const job = id ? await readVideoJob(id).catch(() => undefined) : undefined
          return { node, phase: job && phaseOf(job), points: job?.reservedPoints ?? 0 }
        }),
    )
  type Look = Awaited<ReturnType<typeof look>>
  const begun = (jobs: Look) => jobs.filter(({ phase }) => phase === 'running')

  async function cancel(node: GraphNode) {
    delete node.data.batchId // a copy that is about to order doesn't then
    delete node.data.batchStart // nor one whose body is yet to come
    const id = openJobOf(node)
    const [own] = tools.list([node.id], ['node:cancelGeneration'])
    const answer = own && (await tools.call({ ...own, args: {} }))
    // nobody follows the job of a node in a closed group
    if (!recordOf(answer).cancellationRequested) return id && cancelJobs([{ requestId: id }])
    await until(() => openJobOf(node) === undefined).toBe(true, {
      timeout: CANCELLED_MS,
      throwOnTimeout: true,
    })
  }
  const cancelAll = (jobs: Look) =>
    ends.push(...jobs.map(({ node }) => cancel(node).catch(() => left.push(nodeDisplayLabel(node)))))

  cancelAll((await look()).filter(({ phase }) => phase === undefined || phase === 'submitting'))
  await pause(NEWS_MS)
  const jobs = await look()
  cancelAll(jobs.filter(({ phase }) => phase === undefined || isWaiting(phase)))
  const paid = begun(jobs)
  if (paid.length) {
    const names = listText(paid.map(({ node }) => `“${nodeDisplayLabel(node)}”`))
    const { value } = splitCredits(totalPoints(paid.reduce((sum, { points }) => sum + points, 0)))
    const ended = new AbortController()
    const stop = watchEffect(() => void (paid.some(({ node }) => openJobOf(node)) || ended.abort()))
    const agreed = await askToConfirm({
      title: translateUi('取消已开始的生成？'),
      message: translateUi(msg`${names}已经开始生成，现在取消也不退 ${value} 积分。`),
      confirm: translateUi('仍然取消'),
      cancel: translateUi('继续生成'),
      signal: AbortSignal.any([signal, ended.signal]),
    })
    stop()
    if (agreed) cancelAll(begun(await look()))
  }
  return async () => {
    await Promise.all(ends)
    if (left.length) throw failure(msg`${listText(left)}：取消尚未确认，可能仍会生成并扣费。`, 503)
  }
}

import { expect, onTestFinished, test } from 'vitest'
import type { GenerationJob } from '#contracts/generation/generation-records'
import { hasEnded, type GenerationPhase } from '#contracts/generation/generation-rules'
import {
  changeJob,
  noJob,
  problemOf,
  stageOf,
  type JobNews,
} from '#renderer/canvas/node-kit/generation/job/job'
import type { GenerationFailure } from '#renderer/generation'
import { createJobRunner } from '#renderer/generation/run-job'
import { costOf } from '#renderer/studio/history/generation'
import { SqliteDatabase } from '#runtime-core/sqlite-database'
import {
  abandon,
  beginSubmission,
  expire,
  failSubmission,
  finishSaving,
  interruptPreparation,
  interruptSubmission,
  noteMissing,
  postponeSaving,
  requestCancellation,
  settleMissing,
  summarizeRequest,
  takeReply,
} from '#runtime/tasks/task-changes'
import type { GenerationTaskRecord, TaskResult } from '#runtime/tasks/task-record'
import { TaskTable } from '#runtime/tasks/task-table'
import { presentTask } from '#runtime/tasks/task-view'
import type { WorkspaceFiles } from '#workspace-core/file-types'

const PRICE = 2
const ID = 'request-000000000001'
const STOP = AbortSignal.abort()

/** An order as it is at the service, and what the app knows of it. */
type World = { task: GenerationTaskRecord; service: Service }
type Service = {
  status: 'unknown' | 'queued' | 'running' | 'succeeded' | 'failed' | 'cancelled'
  charged: number
  /** It has dropped the job, and what has become of it. */
  dropped?: true
}

const start: World = {
  task: {
    ...{ request_id: ID, project_id: 'default', directory: 'assets/node', kind: 'image', account: 'ann' },
    status: 'submitting',
    result: summarizeRequest(ID, { prompt: '山' }),
    created_at: '2026-01-01T00:00:00.000Z',
  },
  service: { status: 'unknown', charged: 0 },
}

/** All that may come next: at the service, on the line between the two, or by the user. */
function nextWorlds({ task, service }: World): World[] {
  const { status, charged, dropped } = service
  const { result } = task
  const isSent = !result.submissionPhase
  const told = (next: TaskResult | undefined, at = service): World[] =>
    next ? [{ task: { ...task, status: next.status, result: next }, service: at }] : []
  const becomes = (status: Service['status'], charged = 0): World[] => [
    { task, service: { status, charged } },
  ]
  const isOpen = status === 'queued' || status === 'running'
  const paid = status === 'running' ? PRICE : 0

  const atService = dropped
    ? []
    : [
        ...(status === 'unknown' && isSent && !hasEnded(result) ? becomes('queued') : []),
        ...(status === 'queued' ? becomes('running') : []),
        ...(status === 'running' ? [...becomes('succeeded', PRICE), ...becomes('failed')] : []),
        ...(isOpen && result.cancellationRequested ? becomes('cancelled', paid) : []),
        ...(status === 'unknown' ? [] : [{ task, service: { ...service, dropped: true as const } }]),
      ]
  const replies =
    status === 'unknown' || dropped
      ? []
      : [{}, { submissionUncertain: true }].flatMap(parameters =>
          [{}, { reservedPoints: PRICE, chargedPoints: charged }].flatMap(costs =>
            told(takeReply(task, { requestId: ID, status, parameters, points: PRICE, ...costs })),
          ),
        )
  const isConfirmed = !['submitting', 'confirming'].includes(task.status)
  const missing = { ...task, result: { ...result, missing: { since: 0 } } }
  const refusals =
    status === 'unknown'
      ? [
          ...told(failSubmission(task, { message: '积分不足', status: 402 })),
          ...told(settleMissing(missing, 1e9)),
        ]
      : []
  return [
    ...atService,
    ...replies,
    ...refusals,
    ...told(beginSubmission(task, {})),
    ...(isSent ? told(failSubmission(task, { message: 'terminated' })) : []),
    ...told(interruptPreparation(task)),
    ...(isSent ? told(interruptSubmission(task)) : []),
    ...told(requestCancellation(task)),
    ...told(abandon(task)),
    ...(dropped ? told(expire(task, { message: '任务已过期' })) : []),
    // it says "unknown" only of what it never had, or has confirmed before
    ...(dropped && isConfirmed ? [...told(noteMissing(task, 0)), ...told(settleMissing(missing, 1e9))] : []),
    ...(task.status === 'saving' ? told(finishSaving(task, [{ url: 'a', path: 'a' }])) : []),
    ...told(result.savingRetry ? undefined : postponeSaving(task, {}, 0)),
  ]
}

function allWorlds() {
  const found = new Map([[JSON.stringify(start), start]])
  for (const world of found.values())
    for (const next of nextWorlds(world)) {
      const key = JSON.stringify(next)
      if (!found.has(key)) found.set(key, next)
    }
  return [...found.values()]
}

/** What a node says of a job that has ended, or that it would ask again; with `stop`, of one that the user cancels. */
async function followInNode(job: GenerationJob, stop?: AbortSignal) {
  let node = noJob
  const hear = (news: JobNews) => void (node = changeJob(node, news, 0))
  let asked = 0
  const ask = async () => {
    if (asked++ && !stop) throw Object.assign(new Error('asks again'), { status: 404 })
    return job as never
  }
  const collect = async () => []
  hear({ type: 'started' })
  try {
    const onStatus = (phase: GenerationPhase) => hear({ type: 'told', phase })
    await createJobRunner(ask, { image: collect, video: collect }).resume('image', ID, { onStatus }, stop)
    hear({ type: 'succeeded' })
  } catch (failure) {
    hear({ type: 'failed', failure: failure as GenerationFailure })
  }
  const { text = '', billing = '' } = problemOf(node) ?? {}
  return { asksAgain: asked > 1, stage: stageOf(node), says: `${text} ${billing}` }
}

const worlds = allWorlds()

test('no node waits for a job of which nobody asks any more, and none calls free what was paid', async () => {
  const database = new SqliteDatabase(':memory:')
  onTestFinished(() => database.close())
  const columns = 'request_id PRIMARY KEY, project_id, directory, kind, account, status, result, created_at'
  await database.exec(`CREATE TABLE desktop_tasks (${columns})`)
  const table = new TaskTable(database)
  for (const [index, { task }] of worlds.entries()) await table.insert({ ...task, request_id: `${index}` })
  const asked = new Set((await table.unsettled('ann', 1e12)).map(task => Number(task.request_id)))

  const faults = new Set<string>()
  for (const [index, { task, service }] of worlds.entries()) {
    const tell = async (task: GenerationTaskRecord) => ({
      ...(await presentTask({} as WorkspaceFiles, task)),
      ok: true,
      requestId: ID,
    })
    const job = await tell(task)
    const fault = (kind: string, more: unknown) =>
      void faults.add(`${kind}: ${JSON.stringify([task.status, task.result, service, more])}`)
    if (asked.has(index) === hasEnded(task.result))
      fault('asked for, though it has ended, or not, though it has not', '')
    if (!hasEnded(job)) {
      const result = requestCancellation(task) ?? task.result
      const stopped = await followInNode(await tell({ ...task, status: result.status, result }), STOP)
      if (!['cancelled', 'pending'].includes(stopped.stage)) fault('goes on after a cancel', stopped)
      checkCost(stopped.says, service, fault)
      continue
    }
    const node = await followInNode(job)
    if (node.asksAgain) fault('waits for ever', node)
    checkCost(node.says, service, fault)
    const { points } = costOf(job)
    if (points !== undefined && points !== costAt(service)) fault('has a wrong cost in the history', points)
  }
  expect([worlds.length, ...faults]).toEqual([worlds.length])
}, 60_000)

/** Nobody knows what one costs that may still be running. */
const costAt = ({ status, charged }: Service) =>
  status === 'queued' || status === 'running' ? undefined : charged

function checkCost(says: string, service: Service, fault: (kind: string, more: unknown) => void) {
  const told = /未扣/.test(says) ? 0 : Number(/已扣 ([\d.]+)/.exec(says)?.[1] ?? NaN)
  if (!Number.isNaN(told) && told !== costAt(service)) fault('says a wrong cost', says)
}

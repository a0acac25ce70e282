import { randomUUID } from 'node:crypto'
import type { HistoryQuery } from '#contracts/api/history'
import { failure } from '#contracts/errors'
import type { GenerationJob } from '#contracts/generation/generation-records'
import { validRequestId } from '#contracts/generation/generation-rules'
import type { JsonRecord } from '#contracts/json'
import { pause } from '#contracts/pause'
import { mapAsync } from '#contracts/sequential'
import type { CloudRequest } from '#cloud-client/cloud-gateway'
import { createAccountLifetime } from './account-work.ts'
import { createMediaProtocolCheck } from './media-protocol.ts'
import { createReferenceStaging } from './reference-staging.ts'
import { removeStaleDownloads } from './result-download.ts'
import { createResultDelivery } from './result-delivery.ts'
import { createResultSaving } from './result-saving.ts'
import { SingleFlight } from './single-flight.ts'
import {
  abandon,
  assertTaskReply,
  beginSubmission,
  type CloudFailure,
  expire,
  failSubmission,
  forgetMissing,
  interruptPreparation,
  interruptSubmission,
  isAhead,
  isLongMissing,
  isRefusal,
  LOST_MS,
  noteMissing,
  notOrdered,
  orderToRepeat,
  postponeSaving,
  refuse,
  requestCancellation,
  settleMissing,
  summarizeRequest,
  takeReply,
  waitsForLost,
  waitsToSave,
} from './task-changes.ts'
import { readTaskHistory } from './task-history.ts'
import type { GenerationTaskRecord, TaskKind, TaskReference } from './task-record.ts'
import { isFinal, isInDoubt, isLost, isSettled } from './task-record.ts'
import type { TaskServices } from './task-services.ts'
import { NEWEST_FIRST, TaskTable } from './task-table.ts'
import { presentTask } from './task-view.ts'

export type LocalTasks = ReturnType<typeof createLocalTasks>

const RESUME_MS = 2000
/** So long a cancel waits for word of an order that may never have arrived. */
const DOUBT_MS = 2000
/** The pauses between the tries of an order grow up to this. */
const LONGEST_DOUBT_MS = 60_000

const cloudPaths = {
  image: {
    estimate: '/api/imagine/estimate',
    submit: '/api/imagine/desktop/generate',
    job: '/api/imagine/generation',
  },
  video: {
    estimate: '/api/imagine/video/estimate',
    submit: '/api/imagine/desktop/video',
    job: '/api/imagine/video',
  },
}

/**
 * The generations of the signed-in account. Each is ordered once, under the id that the page gave it, followed over
 * restarts and lost connections, and its results are saved in its project and shown on its node.
 */
export function createLocalTasks(options: Omit<TaskServices, 'tasks' | 'accounts'>) {
  const { store, cloud, files } = options
  const tasks = new TaskTable(store)
  const accounts = createAccountLifetime(cloud)
  const services: TaskServices = { ...options, tasks, accounts }
  const ensureMediaProtocol = createMediaProtocolCheck(services)
  const references = createReferenceStaging({ ...services, ensureMediaProtocol })
  const delivery = createResultDelivery(services, (requestId, work) => results.repair(requestId, work))
  const results = createResultSaving(services, delivery)
  void removeStaleDownloads().catch(() => {}) // the next start tries again

  const submissions = new SingleFlight<GenerationTaskRecord>()
  const polls = new SingleFlight<GenerationTaskRecord>()
  const cancellations = new SingleFlight<GenerationTaskRecord>()
  const saves = new SingleFlight<void>()
  /** Orders whose answer was lost, as they were sent. Their ids make sure that none is taken twice. */
  const inDoubt = new Map<string, { order: JsonRecord; tries: number; notBefore: number }>()

  const timer = setInterval(() => void resume().catch(() => {}), RESUME_MS).unref()

  const view = (task: GenerationTaskRecord) => presentTask(files, task)
  /** What the page hears of a task. That the task went wrong is no failure of the question. */
  async function tell(task: GenerationTaskRecord): Promise<GenerationJob> {
    const job = { ...(await view(task)), ok: true, requestId: task.request_id }
    return task.status === 'succeeded' ? job : { ...job, images: [], video: null }
  }

  async function ownTask(reference: TaskReference) {
    await store.project(reference.project_id)
    const task = await tasks.get(reference)
    if (task.account !== cloud.account) throw failure('请登录提交此任务的账号', 401)
    return task
  }

  /** Enters a new order and sends it; one that is known already is only looked up. */
  async function submitOnce(order: GenerationTaskRecord, request: JsonRecord) {
    const known = await tasks.insert(order)
    if (known) return known
    const work = accounts.begin('账号已切换', order.account)
    try {
      await ensureMediaProtocol()
      await results.noteRepaint(order, request)
      const prepared = await work.keep(references.prepare(order.project_id, request))
      const task = await tasks.change(order, current => beginSubmission(current, prepared))
      if (task.status !== 'submitting') return task // cancelled meanwhile

      work.assertCurrent()
      inDoubt.set(order.request_id, { order: prepared, tries: 0, notBefore: 0 })
      return await accept(task, await send(task, prepared))
    } catch (error) {
      // the next start says what has become of a preparation that the app's end has interrupted
      if (accounts.signal.aborted) throw error
      const task = await tasks.change(order, current => failSubmission(current, error as CloudFailure))
      if (task.status === 'failed') {
        inDoubt.delete(order.request_id)
        throw notOrdered(error as CloudFailure)
      }
      if (!work.isCurrent()) throw failure('账号已切换，原任务仍保留在原账号', 409)
      return task
    }
  }

  const send = ({ request_id: requestId, kind }: GenerationTaskRecord, order: JsonRecord) =>
    cloud.json(cloudPaths[kind].submit, {
      method: 'POST',
      headers: { 'x-workspace-project': 'default' },
      body: { ...order, requestId, idempotencyKey: requestId, async: true },
      signal: accounts.signal, // an account that leaves still wants to know the outcome
    })

  /** The cloud doesn't know an order whose answer was lost. It never got it, or loses it now: either way it is one job. */
  async function sendAgain(task: GenerationTaskRecord) {
    const kept = orderToRepeat(task, Date.now())
    const doubt = inDoubt.get(task.request_id) ?? (kept && { order: kept, tries: 0, notBefore: 0 })
    if (!doubt || task.result.cancellationRequested) return task
    if (isAhead(doubt.notBefore, LONGEST_DOUBT_MS, Date.now())) return task
    const work = accounts.begin('账号已切换', task.account)
    inDoubt.set(task.request_id, doubt)
    doubt.notBefore = Date.now() + Math.min(LONGEST_DOUBT_MS, 2000 * 2 ** doubt.tries++)
    try {
      return await accept(task, await send(task, doubt.order))
    } catch (error) {
      if (!isRefusal(error as CloudFailure)) return task
      // it may be refused for the very reason that the first one was taken
      const { job } = cloudPaths[task.kind]
      const reply = await cloud.json(`${job}/${task.request_id}`).catch(answer => {
        work.assertCurrent() // another account's jobs say nothing of this one
        if (!isUnknownJob(answer)) throw answer
      })
      if (reply) return accept(task, reply)
      inDoubt.delete(task.request_id)
      return tasks.change(task, current => refuse(current, error as CloudFailure))
    }
  }

  /** Records what the cloud tells of a job, and fetches the results of a finished one. */
  async function accept(task: GenerationTaskRecord, reply: unknown) {
    assertTaskReply(task, reply)
    inDoubt.delete(task.request_id)
    const next = await tasks.change(task, current => takeReply(current, reply), { orRemember: true })
    if (next.status === 'saving') startSaving(next)
    return next
  }

  /** Goes on in the background; what fails is taken up again by a later poll. */
  function startSaving(task: GenerationTaskRecord) {
    const saving = saves.run(task.request_id, async () => {
      const work = accounts.begin('账号已切换，原任务仍可取回', task.account)
      await results.save(task, work).catch(async error => {
        if (!work.isCurrent() || accounts.signal.aborted) return
        console.warn('[tasks] Results wait at the cloud:', task.request_id, (error as Error).message)
        await postpone(task, error)
      })
    })
    saving.catch(() => {})
  }

  const postpone = (task: GenerationTaskRecord, error: unknown) =>
    tasks.change(task, current => postponeSaving(current, error, Date.now()), { orRemember: true })

  async function ask(
    task: GenerationTaskRecord,
    path: string,
    { changed, ...request }: CloudRequest & { changed: string },
  ) {
    const work = accounts.begin(changed, task.account)
    try {
      return await accept(task, await work.keep(cloud.json(path, { ...request, signal: work.signal })))
    } catch (error) {
      work.assertCurrent()
      const { status, unreadable } = error as CloudFailure
      if (isUnknownJob(error)) return missing(task)
      if (status === 410 && !unreadable)
        return tasks.change(task, current => expire(current, error as CloudFailure))
      if (status) await tasks.change(task, forgetMissing)
      await postpone(task, error)
      throw error
    }
  }

  async function missing(task: GenerationTaskRecord) {
    if (submissions.get(task.request_id)) return task // it is on its way
    if (task.status === 'saving') {
      startSaving(task) // what it has made may still be there
      return task
    }
    const noted = await tasks.change(task, current => noteMissing(current, Date.now()))
    if (!isLongMissing(noted, Date.now())) return submissions.run(task.request_id, () => sendAgain(noted))
    try {
      await cloud.refresh()
    } catch (error) {
      // a service that knows nobody knows no job either
      await tasks.change(task, forgetMissing)
      throw error
    }
    inDoubt.delete(task.request_id)
    return tasks.change(task, current => settleMissing(current, Date.now()))
  }

  const sendCancellation = (task: GenerationTaskRecord) =>
    cancellations.run(task.request_id, () => {
      const path = `${cloudPaths.image.job}/${task.request_id}/cancel` // for both kinds
      const changed = '账号已切换，请重新读取原任务'
      return ask(task, path, { method: 'POST', body: {}, changed })
    })

  /** What has become of an order in doubt. Whoever cancelled it is free: each poll cancels it until the cloud has answered. */
  async function cancelInDoubt(task: GenerationTaskRecord) {
    const sent = Promise.resolve(submissions.get(task.request_id)).then(() => sendCancellation(task))
    await Promise.race([sent.catch(() => {}), pause(DOUBT_MS)])
    return tasks.get(task)
  }

  /** Takes an unfinished task one step further. */
  async function poll(task: GenerationTaskRecord): Promise<GenerationTaskRecord> {
    const { request_id: id, status, result, kind } = task
    if ((isSettled(task) && !isLost(task)) || saves.get(id) || waitsForLost(task, Date.now())) return task
    if (status === 'submitting' && !submissions.get(id)) {
      const left = await tasks.change(
        task,
        result.submissionPhase ? interruptPreparation : interruptSubmission,
      )
      return left.status === 'confirming' ? poll(left) : left
    }
    if (result.submissionPhase) return task
    if (status === 'saving') {
      if (waitsToSave(task, Date.now())) return task
      if (await results.isComplete(task)) {
        startSaving(task)
        return task
      }
    } else if (result.cancellationRequested) {
      sendCancellation(task).catch(() => {}) // the next poll sends it again
    }
    const changed = 'Quorvex账户已切换，请重新读取原任务'
    return polls.run(id, () => ask(task, `${cloudPaths[kind].job}/${id}`, { changed }))
  }

  async function resume() {
    if (!cloud.account || accounts.signal.aborted) return
    void delivery.resume().catch(() => {})
    const open = await tasks.unsettled(cloud.account, Date.now() - LOST_MS)
    for (const task of open) poll(task).catch(() => {})
  }

  return {
    async submit(project: string, kind: TaskKind, request: JsonRecord) {
      await store.project(project)
      const { account } = accounts.begin('账号已切换')
      const requestId = String(request.requestId ?? randomUUID())
      if (!validRequestId(requestId)) throw failure('任务编号无效')
      const order: GenerationTaskRecord = {
        request_id: requestId,
        project_id: project,
        directory: files.path(request.outputDirectory),
        kind,
        account,
        status: 'submitting',
        result: summarizeRequest(requestId, request),
        created_at: new Date().toISOString(),
      }
      const task = await submissions.run(requestId, () => submitOnce(order, request))
      assertSameOrder(task, order)
      return tell(task)
    },

    async status(reference: TaskReference) {
      const task = await ownTask(reference)
      poll(task).catch(() => {}) // the page asks again
      return tell(task)
    },

    async cancel(reference: TaskReference) {
      await ownTask(reference)
      const task = await tasks.change(reference, requestCancellation)
      if (isFinal(task.status) || task.status === 'saving') return tell(task)
      return tell(await (isInDoubt(task) ? cancelInDoubt(task) : sendCancellation(task)))
    },

    /** The project file of a finished video. */
    async restore(reference: TaskReference) {
      const task = await ownTask(reference)
      if (task.status === 'expired') throw failure('任务已过期', 410)
      const path = task.result.video?.path ?? ''
      if (path) await files.stat(path, task.project_id)
      else if (isSettled(task)) throw failure('这条任务没有可取回的视频')
      return { path }
    },

    /** The task that fills a node's folder, unless it ended without a result. */
    async findForNode(project: string, kind: TaskKind, directory: string) {
      await store.project(project)
      const { account } = accounts.begin('账号已切换，请重新读取历史记录')
      const [newest] = await tasks.select(
        `project_id = ? AND account = ? AND kind = ? AND directory = ? ${NEWEST_FIRST} LIMIT 1`,
        ...[project, account, kind, directory],
      )
      const isGivenUp = newest && isInDoubt(newest) && newest.result.cancellationRequested
      const fruitless = !newest || isGivenUp || (isSettled(newest) && newest.status !== 'succeeded')
      return fruitless ? null : view(newest)
    },

    /** What the cloud asks for an order, whose references are named as in the order itself. */
    async estimate(project: string, kind: TaskKind, request: JsonRecord) {
      const body = await references.prepare(project, request)
      return cloud.json(cloudPaths[kind].estimate, { method: 'POST', body })
    },

    /** An address under which the cloud's models find a project file. */
    referenceUrl: references.stage,

    async history(project: string, query: HistoryQuery = {}) {
      await store.project(project)
      const { account, keep } = accounts.begin('账号已切换，请重新读取历史记录')
      const scope = { project, account }
      const { rows, ...counts } = await keep(readTaskHistory({ database: store, tasks }, scope, query))
      const items = await mapAsync(rows, async task => {
        const { request_id: id, kind, directory, created_at } = task
        return {
          ...(await view(task)),
          id,
          requestId: id,
          kind,
          directory,
          created_at,
          createdAt: created_at,
        }
      })
      return { ok: true, items, ...counts }
    },

    /** The newest unfinished tasks of a project. */
    async pending(project: string, limit = 50) {
      await store.project(project)
      const { account } = accounts.begin('账号已切换，请重新读取历史记录')
      const open = (await tasks.unsettled(account)).filter(
        task => task.project_id === project && !isFinal(task.status),
      )
      const count = Math.min(100, Math.max(1, Math.floor(limit || 50)))
      return open
        .slice(0, count)
        .map(({ request_id: requestId, kind, status, directory, created_at, result }) => ({
          ...result,
          ...{ requestId, kind, status, directory, created_at, order: undefined },
        }))
    },

    /** How many generations of a project would still end without cost, and how many have begun. */
    async unfinished(project: string) {
      await store.project(project)
      const open = (await tasks.unsettled(cloud.account)).filter(
        task => task.project_id === project && !isFinal(task.status),
      )
      const free = open.filter(({ status, result }) => status === 'queued' || result.submissionPhase).length
      return { free, begun: open.length - free }
    },

    /** Nobody would see what comes of a project's generations once it has gone. */
    prepareProjectRemoval: async (project: string) => ({
      cancel() {},
      async finish() {
        for (const task of await tasks.unfinishedOf(project)) {
          const left = await tasks.change(task, abandon)
          // what can't be sent now goes with a later poll
          if (!isFinal(left.status) && left.account === cloud.account) sendCancellation(left).catch(() => {})
        }
      },
    }),

    /** Folders and files that running tasks still need; removing a canvas leaves them. */
    async canvasCleanupReferences(project: string) {
      const { account } = cloud
      const open = (await tasks.unsettled(account)).filter(task => task.project_id === project)
      return [...open.map(({ directory }) => directory), ...references.paths(account, project)]
    },

    accountChanged: () => accounts.accountChanged(),

    async stop() {
      clearInterval(timer)
      accounts.stop()
      const parts = [submissions, polls, cancellations, saves, references, delivery]
      await Promise.all(parts.map(part => part.settled()))
    },
  }
}

/** Only the cloud itself can say so, not something on the way. */
const isUnknownJob = (error: unknown) =>
  (error as CloudFailure).status === 404 && !(error as CloudFailure).unreadable

function assertSameOrder(task: GenerationTaskRecord, order: GenerationTaskRecord) {
  const owner = ({ account, project_id, kind, directory }: GenerationTaskRecord) =>
    [account, project_id, kind, directory].join('\0')
  if (owner(task) !== owner(order)) throw failure('任务编号已绑定其他项目或账号', 409)
  const { requestFingerprint: known } = task.result
  if (known && known !== order.result.requestFingerprint)
    throw failure('原任务参数已变化，请继续取回原任务；如需新参数，请使用新的任务编号', 409)
}

import { randomUUID } from 'node:crypto'
import type { HistoryQuery } from '#contracts/api/history'
import { failure } from '#contracts/errors'
import { OTHER_ACCOUNT, validRequestId } from '#contracts/generation/generation-owners'
import type { GenerationJob } from '#contracts/generation/generation-records'
import { hasEnded, isFruitless, isGivenUp } from '#contracts/generation/generation-rules'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import { pause } from '#contracts/pause'
import { mapAsync } from '#contracts/sequential'
import { createAccountLifetime } from './account-work.ts'
import { createCloudJobs } from './cloud-jobs.ts'
import { createMediaProtocolCheck } from './media-protocol.ts'
import { createReferenceStaging } from './reference-staging.ts'
import { removeStaleDownloads } from './result-download.ts'
import { abandon, giveUp, requestCancellation, summarizeRequest } from './task-changes.ts'
import { readTaskHistory } from './task-history.ts'
import type { GenerationTaskRecord, TaskKind, TaskReference } from './task-record.ts'
import type { TaskServices } from './task-services.ts'
import { NEWEST_FIRST, TaskTable } from './task-table.ts'
import { presentTask } from './task-view.ts'

/** Less than the host waits for the server to stop. */
const LAST_ORDERS_MS = 5000

/** A page has few connections: it hears of what takes longer by asking, and may leave meanwhile. */
const REPLY_MS = 2000

export type LocalTasks = ReturnType<typeof createLocalTasks>

/** The generations of the signed-in account, as the page and agents order, follow and list them. */
export function createLocalTasks(options: Omit<TaskServices, 'tasks' | 'accounts'>) {
  const { store, cloud, files } = options
  const tasks = new TaskTable(store)
  const accounts = createAccountLifetime(cloud)
  const services: TaskServices = { ...options, tasks, accounts }
  const ensureMediaProtocol = createMediaProtocolCheck(services)
  const references = createReferenceStaging({ ...services, ensureMediaProtocol })
  const jobs = createCloudJobs(services, { ...references, ensureMediaProtocol })
  void removeStaleDownloads().catch(() => {}) // the next start tries again

  const view = (task: GenerationTaskRecord) => presentTask(files, task)
  /** What the page hears of a task. That the task went wrong is no failure of the question. */
  async function tell(task: GenerationTaskRecord): Promise<GenerationJob> {
    const { request_id: requestId, created_at } = task
    const job = { ...(await view(task)), ok: true, requestId, created_at }
    return task.status === 'succeeded' ? job : { ...job, images: [], video: null }
  }

  async function ownTask(reference: TaskReference) {
    await store.project(reference.project_id)
    const task = await tasks.get(reference)
    if (task.account !== cloud.account) {
      const { orderedBy } = task.result
      const whose = orderedBy ? msg`请登录提交此任务的账号：${orderedBy}` : '请登录提交此任务的账号'
      throw failure(whose, 401, { code: OTHER_ACCOUNT })
    }
    return task
  }

  const openTasks = async (project: string, account: string) =>
    (await tasks.unsettled(account)).filter(task => task.project_id === project)

  return {
    async submit(project: string, kind: TaskKind, request: JsonRecord) {
      await store.project(project)
      const { account, isCurrent } = accounts.begin('账号已切换')
      const { email, name } = cloud.session!.user
      const requestId = String(request.requestId ?? randomUUID())
      if (!validRequestId(requestId)) throw failure('任务编号无效')
      const order: GenerationTaskRecord = {
        request_id: requestId,
        project_id: project,
        directory: files.path(request.outputDirectory),
        kind,
        account,
        status: 'submitting',
        result: { ...summarizeRequest(requestId, request), orderedBy: email || name },
        created_at: new Date().toISOString(),
      }
      const ordered = jobs.order(order, request)
      const known = pause(REPLY_MS).then(() => (isCurrent() ? tasks.find(requestId) : undefined))
      const task = (await Promise.race([ordered, known])) ?? (await ordered)
      assertSameOrder(task, order)
      return tell(task)
    },

    async status(reference: TaskReference) {
      const task = await ownTask(reference)
      jobs.poll(task).catch(() => {}) // the page asks again
      return tell(task)
    },

    async cancel(reference: TaskReference) {
      await ownTask(reference)
      const task = await tasks.change(reference, requestCancellation)
      if (hasEnded(task.result) || task.status === 'saving') return tell(task)
      return tell(await tasks.change(await jobs.cancel(task), giveUp))
    },

    /** The project file of a finished video. */
    async restore(reference: TaskReference) {
      const task = await ownTask(reference)
      if (task.status === 'expired') throw failure('任务已过期', 410)
      const path = task.result.video?.path ?? ''
      if (path) await files.stat(path, task.project_id)
      else if (hasEnded(task.result)) throw failure('这条任务没有可取回的视频')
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
      return !newest || isFruitless(newest.result) || isGivenUp(newest.result) ? null : view(newest)
    },

    /** What the cloud asks for an order, whose references are named as in the order itself. */
    async estimate(project: string, kind: TaskKind, request: JsonRecord) {
      return jobs.estimate(kind, await references.prepare(project, request))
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
      const open = await openTasks(project, account)
      const count = Math.min(100, Math.max(1, Math.floor(limit || 50)))
      return open
        .slice(0, count)
        .map(({ request_id: requestId, kind, status, directory, created_at, result }) => ({
          ...result,
          ...{ requestId, kind, status, directory, created_at, order: undefined },
        }))
    },

    /** What a project still has made, but for what the user has given up. */
    async unfinished(project: string) {
      await store.project(project)
      const open = (await openTasks(project, cloud.account)).filter(({ result }) => !isGivenUp(result))
      return {
        jobs: open.map(({ request_id: requestId, directory, status }) => ({ requestId, directory, status })),
      }
    },

    /** Nobody would see what comes of a project's generations once it has gone. */
    prepareProjectRemoval: async (project: string) => ({
      cancel() {},
      async finish() {
        for (const task of await tasks.unfinishedOf(project)) {
          const left = await tasks.change(task, abandon)
          // this cancels it now, even if its order is still unanswered; what can't be sent goes with a later poll
          if (!hasEnded(left.result) && left.account === cloud.account) jobs.poll(left).catch(() => {})
        }
      },
    }),

    /** Folders and files that running tasks still need; removing a canvas leaves them. */
    async canvasCleanupReferences(project: string) {
      const { account } = cloud
      const open = (await openTasks(project, account)).filter(({ result }) => !isGivenUp(result))
      return [...open.map(({ directory }) => directory), ...references.paths(account, project)]
    },

    accountChanged: () => accounts.accountChanged(),

    async stop() {
      // whoever orders and closes the window at once has ordered
      await Promise.race([jobs.ordered(), pause(LAST_ORDERS_MS)])
      accounts.stop()
      await Promise.all([jobs.stop(), references.settled()])
    },
  }
}

function assertSameOrder(task: GenerationTaskRecord, order: GenerationTaskRecord) {
  const owner = ({ account, project_id, kind, directory }: GenerationTaskRecord) =>
    [account, project_id, kind, directory].join('\0')
  if (owner(task) !== owner(order)) throw failure('任务编号已绑定其他项目或账号', 409)
  const { requestFingerprint: known } = task.result
  if (known && known !== order.result.requestFingerprint)
    throw failure('原任务参数已变化，请继续取回原任务；如需新参数，请使用新的任务编号', 409)
}

import type { CloudRequest } from '#cloud-client/cloud-gateway'
import { failure, statusOf } from '#contracts/errors'
import { hasEnded, isUnanswered, isUncertain } from '#contracts/generation/generation-rules'
import type { JsonRecord } from '#contracts/json'
import { pause } from '#contracts/pause'
import { SingleFlight } from '#runtime-core/single-flight'
import type { createReferenceStaging } from './reference-staging.ts'
import { createResultDelivery } from './result-delivery.ts'
import { createResultSaving } from './result-saving.ts'
import {
  assertTaskReply,
  beginSubmission,
  type CloudFailure,
  leaveInDoubt,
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
  settleMissing,
  takeReply,
  waitsForLost,
  waitsToSave,
} from './task-changes.ts'
import { type GenerationTaskRecord, isLost, type TaskKind } from './task-record.ts'
import type { TaskServices } from './task-services.ts'

const RESUME_MS = 2000
/** How long a cancel waits for word of an order that may never have arrived. */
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

type Preparation = Pick<ReturnType<typeof createReferenceStaging>, 'prepare'> & {
  ensureMediaProtocol(): Promise<void>
}

/**
 * What the cloud does for the tasks. Each is ordered once, under its own id, followed over restarts and lost
 * connections, and its results are fetched.
 */
export function createCloudJobs(services: TaskServices, { prepare, ensureMediaProtocol }: Preparation) {
  const { cloud, tasks, accounts } = services
  const delivery = createResultDelivery(services, (requestId, work) => results.repair(requestId, work))
  const results = createResultSaving(services, delivery)

  const submissions = new SingleFlight<GenerationTaskRecord>()
  const polls = new SingleFlight<GenerationTaskRecord>()
  const cancellations = new SingleFlight<GenerationTaskRecord>()
  const saves = new SingleFlight<void>()
  /** Orders whose answer was lost, as they were sent. Their ids make sure that none is taken twice. */
  const inDoubt = new Map<string, { order: JsonRecord; tries: number; notBefore: number }>()

  const timer = setInterval(() => void resume().catch(() => {}), RESUME_MS).unref()

  /** Enters a new order and sends it; one that is known already is only looked up. */
  async function submitOnce(order: GenerationTaskRecord, request: JsonRecord) {
    const known = await tasks.insert(order)
    if (known) return known
    const work = accounts.begin('账号已切换', order.account)
    try {
      await ensureMediaProtocol()
      await results.noteRepaint(order, request)
      const prepared = await work.keep(prepare(order.project_id, request))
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
      // no refusal: with its id, whoever asked knows that there is a job
      if (!work.isCurrent())
        throw failure('账号已切换，原任务仍保留在原账号', 409, { activeRequestId: order.request_id })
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
      const failed = error as CloudFailure
      if (!isRefusal(failed) && !failed.blocked)
        return tasks.change(task, current =>
          isUnanswered(current) ? leaveInDoubt(current, failed) : undefined,
        )
      // it may be refused for the very reason that the first one was taken
      const { job } = cloudPaths[task.kind]
      const reply = await cloud.json(`${job}/${task.request_id}`).catch(answer => {
        work.assertCurrent() // another account's jobs say nothing of this one
        if (statusOf(answer) !== 404) throw answer
      })
      if (reply) return accept(task, reply)
      if (doubt.tries < 2) return task // a job that was taken this very moment may not be known everywhere yet
      inDoubt.delete(task.request_id)
      return tasks.change(task, current => refuse(current, failed))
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
      const status = statusOf(error)
      if (status === 404) return missing(task)
      if (status === 410) return tasks.change(task, current => expire(current, error as CloudFailure))
      if (status) await tasks.change(task, forgetMissing)
      // "unknown" without the service's words, perhaps; to send the order again is right in any case
      if ((error as CloudFailure).blocked && isUnanswered(task) && !submissions.get(task.request_id))
        return submissions.run(task.request_id, () => sendAgain(task))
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
      const session = await cloud.refresh()
      if (!session || cloud.account !== task.account) throw failure('账号已切换，原任务仍可取回', 409)
    } catch (error) {
      // a service that doesn't know who asks knows none of their jobs either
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
    const submission = submissions.get(task.request_id)
    async function cancel() {
      // the cloud may have the order long before its answer is here: what still waits there costs nothing
      const { result } = await sendCancellation(task).catch(() => task)
      if (!submission || hasEnded(result)) return
      await submission
      await sendCancellation(task)
    }
    await Promise.race([cancel().catch(() => {}), pause(DOUBT_MS)])
    return tasks.get(task)
  }

  /** Takes an unfinished task one step further. */
  async function poll(task: GenerationTaskRecord): Promise<GenerationTaskRecord> {
    const { request_id: id, status, result, kind } = task
    if ((hasEnded(result) && !isLost(task)) || saves.get(id) || waitsForLost(task, Date.now())) return task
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
    /** What the cloud asks for an order that is prepared. */
    estimate: (kind: TaskKind, order: JsonRecord) =>
      cloud.json(cloudPaths[kind].estimate, { method: 'POST', body: order }),

    /** The task as it is once its order has been sent, or as it was known already. */
    order: (order: GenerationTaskRecord, request: JsonRecord) =>
      submissions.run(order.request_id, () => submitOnce(order, request)),

    /** Resolves once every order that has come in has been sent. */
    ordered: () => submissions.settled(),

    poll,
    cancel: (task: GenerationTaskRecord) =>
      isUnanswered(task) || isUncertain(task.result) ? cancelInDoubt(task) : sendCancellation(task),

    /** Asks for nothing more, and waits for what is under way. */
    async stop() {
      clearInterval(timer)
      const parts = [submissions, polls, cancellations, saves, delivery]
      await Promise.all(parts.map(part => part.settled()))
    },
  }
}

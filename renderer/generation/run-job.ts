import type { Endpoint } from '#contracts/api/endpoint'
import { generationJobsApi, imageGenerationApi, videoGenerationApi } from '#contracts/api/generation'
import type { GenerationJob } from '#contracts/generation/generation-records'
import { isFruitless, isGivenUp } from '#contracts/generation/generation-rules'
import type { JsonRecord } from '#contracts/json'
import { pause } from '#contracts/pause'
import {
  endedError,
  generationPendingError,
  stoppedWaitingError,
  type GenerationFailure,
} from './generation-failures.ts'
import type { FollowedRequest, GenerationOutput } from './generation-requests.ts'
import { reportJob } from './job-report.ts'

export type JobKind = 'image' | 'video'
export type Ask = <Input extends object, Output>(
  endpoint: Endpoint<Input, Output>,
  input: Input,
  options?: { signal?: AbortSignal; query?: Record<string, string | undefined> },
) => Promise<Output>

/** One job that the page waits for. */
export type JobRun = {
  kind: JobKind
  requestId: string
  request: FollowedRequest
  signal?: AbortSignal
  accessToken?: string
}
/** Brings the results of a finished job into the project. */
export type Collect = (run: JobRun, job: GenerationJob) => Promise<GenerationOutput[]>

const kinds = {
  image: { api: imageGenerationApi, pollMs: 1000, failed: '图片生成失败' },
  video: { api: videoGenerationApi, pollMs: 1500, failed: '视频生成失败' },
}
const RETRY_MS = 5000

export function createJobRunner(ask: Ask, collect: Record<JobKind, Collect>) {
  /** Orders a job under a new id, which the caller has stored before anything is sent: it is never ordered twice. */
  async function order(kind: JobKind, body: object, request: FollowedRequest, signal?: AbortSignal) {
    const requestId = crypto.randomUUID()
    const run: JobRun = { kind, requestId, request, signal }
    try {
      await request.onTask?.(requestId, false)
    } catch (error) {
      request.onStatus?.('failed', null, '')
      throw error
    }
    signal?.throwIfAborted()
    const job = await submit(run, { ...body, requestId, idempotencyKey: requestId, async: true })
    run.requestId = job.requestId || requestId
    await adopt(run, run.requestId !== requestId)
    return follow(run, await answered(run, job))
  }

  async function submit(run: JobRun, body: JsonRecord): Promise<GenerationJob> {
    try {
      return await ask(kinds[run.kind].api.order, body, { signal: run.signal })
    } catch (error) {
      return turnedAway(run, error as GenerationFailure)
    }
  }

  /** The service may take its time to answer an order. The main process waits for that, and the page asks. */
  async function answered(run: JobRun, job: GenerationJob) {
    try {
      while (job.status === 'submitting') {
        await pause(pollDelay(job, run.kind), run.signal)
        job = await readJob(run)
      }
    } catch (error) {
      throw await settleStop(run, error as GenerationFailure)
    }
    return job.refusal ? turnedAway(run, Object.assign(new Error(job.error), job.refusal)) : job
  }

  async function turnedAway(run: JobRun, error: GenerationFailure): Promise<never> {
    const { activeRequestId, status = 0, scopeChanged } = error
    if (activeRequestId) {
      run.requestId = activeRequestId
      await adopt(run, true)
    } else if (status >= 400 && status < 500 && status !== 408 && !scopeChanged) {
      run.request.onStatus?.('failed', null, '')
      throw error
    }
    throw await settleStop(run, error)
  }

  async function adopt(run: JobRun, adopted: boolean) {
    const { requestId, request, signal } = run
    try {
      await request.onTask?.(requestId, adopted)
    } catch (cause) {
      // the caller may have refused it only because the user has stopped it meanwhile: then it is cancelled
      if (signal?.aborted) throw await settleStop(run, cause as GenerationFailure)
      throw generationPendingError(cause, requestId)
    }
  }

  /** Goes on with a job that was ordered earlier, perhaps by a page that is gone. */
  async function resume(kind: JobKind, requestId: string, request: FollowedRequest, signal?: AbortSignal) {
    const run: JobRun = { kind, requestId, request, signal }
    const job = await readJob(run).catch(async error => {
      throw await settleStop(run, error)
    })
    return follow(run, job)
  }

  async function follow(run: JobRun, first: GenerationJob) {
    run.accessToken = first.accessToken
    try {
      for (let job = first; ; job = await readJob(run)) {
        run.signal?.throwIfAborted()
        reportJob(run.request, job)
        if (job.status === 'succeeded' || (!job.status && job.images))
          return await collect[run.kind](run, job)
        if (isFruitless(job)) throw endedError(job, run.requestId, kinds[run.kind].failed)
        await pause(pollDelay(job, run.kind), run.signal)
      }
    } catch (error) {
      throw await settleStop(run, error as GenerationFailure)
    }
  }

  function readJob(run: JobRun) {
    const { kind, requestId: id, accessToken: access, signal } = run
    return patiently(run, [], () => ask(kinds[kind].api.job, { id, access }, { signal }))
  }

  /** The error with which a wait ends: when the user has stopped it, that depends on what became of the job. */
  async function settleStop(run: JobRun, error: GenerationFailure) {
    const { requestId, request, signal } = run
    const isSettled = error.generationCancelled || error.generationPending || error.status === 410
    if (isSettled || !signal?.aborted || request.shouldCancel?.() === false) return error
    const answer = await cancel(run)
    if (answer) reportJob(request, answer)
    if (answer && isFruitless(answer)) return endedError(answer, requestId, '原任务已结束，请查看生成记录。')
    return stoppedWaitingError(requestId, answer?.status)
  }

  /** What the job has become, as far as the main process can tell within 15 seconds. */
  async function cancel(run: JobRun): Promise<GenerationJob | undefined> {
    const limit = AbortSignal.timeout(15_000)
    const options = { signal: limit, query: { access: run.accessToken } }
    for (let attempt = 0; attempt < 6; attempt++) {
      if (attempt) await pause(150)
      try {
        const job = await ask(generationJobsApi.cancel, { id: run.requestId }, options)
        if (job.requestId !== run.requestId) return undefined
        // if the service has it, the main process sees to it that it's cancelled there
        return isGivenUp(job) ? { status: 'cancelled' } : job
      } catch (error) {
        const { status, scopeChanged } = error as GenerationFailure
        if (scopeChanged) throw error
        // an order that has just gone out may not be known yet
        if (limit.aborted || (status && status !== 404 && status !== 409)) return undefined
      }
    }
    return undefined
  }

  return { order, resume }
}

/** The service says when it wants to be asked again; neither at once nor never is meant. */
export function pollDelay({ pollAfterMs }: GenerationJob, kind: JobKind) {
  const wished = Number(pollAfterMs)
  return wished > 0 ? Math.min(Math.max(wished, 250), 60_000) : kinds[kind].pollMs
}

/** Asks until there is an answer. A refusal is final; a server that is down or busy comes back. */
export async function patiently<Answer>(
  { request, signal }: JobRun,
  furtherRefusals: number[],
  ask: () => Promise<Answer | undefined>,
): Promise<Answer> {
  for (;;) {
    try {
      const answer = await ask()
      if (answer) return answer
    } catch (error) {
      const { status = 0, scopeChanged } = error as GenerationFailure
      if (status === 410) request.onStatus?.('expired', null, '')
      if (signal?.aborted || scopeChanged || [401, 403, 404, 410, ...furtherRefusals].includes(status))
        throw error
    }
    await pause(RETRY_MS, signal)
  }
}

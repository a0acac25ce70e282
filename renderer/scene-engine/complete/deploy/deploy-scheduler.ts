/*
 * Runs build jobs phase by phase, spread over frames or time slots, with a limit on how many
 * asynchronous ones are in flight. A scheduler holds one active run, and the runners decide when
 * that run performs each job. The run itself owns the waits, the retries and the progress reports.
 * Cancelling stops its timers and leaves the runners suspended, so the caller's promise is settled
 * by a separate signal.
 */
import { cancelFrame, requestFrame } from '#renderer/scene-engine/basics/platform'
import { completeContext } from '#renderer/scene-engine/complete/scope/complete-context'
import type { Scope } from '#renderer/scene-engine/scope/runtime-context'
import {
  DEPLOY_PHASES,
  sortJobs,
  warnJobFailed,
  type DeployJob,
  type DeploySchedulerConfig,
  type ProgressOptions,
} from '#renderer/scene-engine/deploy/deploy-jobs'

declare module '#renderer/scene-engine/scope/runtime-context' {
  interface AddedSlots {
    deployScheduler: ReturnType<typeof createDeployScheduler>
  }
}

type Run = ReturnType<typeof createRun>
type Runner = (jobs: DeployJob[], config: DeploySchedulerConfig, run: Run) => Promise<unknown>

/** Spreads a large scene's building over frames or time slots. A new run cancels the one before it. */
export function createDeployScheduler() {
  let active: Run | undefined
  const cancelActiveDeployScheduler = () => active?.cancel()

  async function runDeployJobsScheduled(
    jobs: DeployJob[],
    config: DeploySchedulerConfig,
    options?: ProgressOptions,
  ) {
    cancelActiveDeployScheduler()
    const run = (active = createRun(jobs.length, config, options))
    // After a cancel the runners may hang in a wait that does not end, so the race is what lets
    // the caller go on. The promise then resolves as it does after a full run.
    await Promise.race([runPhases(sortJobs(jobs), config, run), run.whenCancelled])
  }
  return { runDeployJobsScheduled, cancelActiveDeployScheduler, dispose: cancelActiveDeployScheduler }
}

export const runDeployJobsScheduled = (
  jobs: DeployJob[],
  config: DeploySchedulerConfig,
  options?: ProgressOptions,
  scope?: Scope,
) => completeContext(scope).deployScheduler.runDeployJobsScheduled(jobs, config, options)

export const cancelActiveDeployScheduler = (scope?: Scope) =>
  completeContext(scope).deployScheduler.cancelActiveDeployScheduler()

async function runPhases(jobs: DeployJob[], config: DeploySchedulerConfig, run: Run) {
  const spread = config.policy === 'timeslot' ? inTimeSlots : withinFrameBudget
  for (const phase of DEPLOY_PHASES) {
    // Grouping keeps the sorted order. An immediate job leaves its kind's group, so even an
    // asynchronous one is awaited on its own, ahead of the spread jobs and outside the pool.
    const groups = Object.groupBy(
      jobs.filter(job => job.phase === phase),
      job => (job.forceImmediate ? 'immediate' : job.kind),
    )
    for (const job of groups.immediate ?? []) await run.perform(job)
    if (groups.sync) await spread(groups.sync, config, run)
    if (groups.async) await inPool(groups.async, config, run)
  }
}

/** The time is tested before each job, so that a frame builds at least one. */
const withinFrameBudget: Runner = async (jobs, { maxJobsPerFrame, maxFrameMs }, run) => {
  let frame = { start: performance.now(), built: 0 }
  for (const job of jobs) {
    // A failed job counts as built too, since perform settles either way, and the time spent
    // awaiting a job is part of the frame's time.
    if (
      frame.built >= maxJobsPerFrame ||
      (frame.built > 0 && performance.now() - frame.start >= maxFrameMs)
    ) {
      await run.nextFrame()
      frame = { start: performance.now(), built: 0 }
    }
    await run.perform(job)
    frame.built++
  }
}

/**
 * With fluxMs 10 and density 2, indexes 0 to 4 start at 0, 10, 10, 20 and 20, so the first job has
 * its slot to itself. The slots are set by the clock: a slow job does not hold up later ones.
 */
const inTimeSlots: Runner = (jobs, { fluxMs, density }, run) =>
  Promise.all(
    jobs.map((job, index) => run.sleep(fluxMs * Math.ceil(index / density)).then(() => run.perform(job))),
  )

const inPool: Runner = (jobs, { maxInFlightAsync }, run) => {
  // All workers draw from this one iterator, so each job is taken once. Looping over the array
  // itself would make every worker run all the jobs.
  const queue = jobs.values()
  const work = async () => {
    for (const job of queue) await run.perform(job)
  }
  return Promise.all(Array.from({ length: Math.min(maxInFlightAsync, jobs.length) }, work))
}

function createRun(total: number, { retry }: DeploySchedulerConfig, { onProgress }: ProgressOptions = {}) {
  const { promise: whenCancelled, resolve } = Promise.withResolvers<void>()
  const waits = new Set<() => void>()
  let cancelled = false
  let done = 0

  /** A wait of a cancelled run never ends, and holds no timer. */
  function wait<Handle>(begin: (wake: () => void) => Handle, abort: (handle: Handle) => void) {
    return new Promise<void>(wake => {
      if (cancelled) return
      // The callback uses stop, which is assigned after begin has returned, so begin must not wake
      // at once.
      const handle = begin(() => {
        waits.delete(stop)
        wake()
      })
      const stop = () => abort(handle)
      waits.add(stop)
    })
  }
  const sleep = (ms: number) => wait(wake => setTimeout(wake, ms), clearTimeout)

  // A job's failure does not reject; it ends in a warning, so the jobs after it still run. The
  // setting maxAttempts counts the retries: with 2, an asynchronous job is tried up to three
  // times, with waits of one and two times backoffMs.
  async function perform(job: DeployJob) {
    const retries = job.kind === 'async' ? retry.maxAttempts : 0
    for (let failures = 1; !cancelled; failures++) {
      try {
        await job.run()
        break
      } catch (error) {
        if (failures > retries) {
          warnJobFailed(job, error)
          break
        }
        await sleep(retry.backoffMs * failures)
      }
    }
    // A job that was given up counts as done as well, so that progress still reaches the total. A
    // job that ends after the cancel is not reported.
    if (!cancelled) onProgress?.({ done: ++done, total, phase: job.phase, id: job.id })
  }

  function cancel() {
    // Set before the waits are stopped, so that no new wait or attempt begins. A job that is
    // already running is not interrupted.
    cancelled = true
    for (const stop of waits) stop()
    waits.clear()
    resolve()
  }
  return { perform, sleep, nextFrame: () => wait(requestFrame, cancelFrame), cancel, whenCancelled }
}

/*
 * Turns records into deploy jobs and runs them phase by phase, higher priority first. One runner
 * waits for a phase to end before it begins the next; the other starts the jobs in a single pass
 * and does not wait for pending results. Both log a failed job and go on. The scheduler settings
 * are worked out here too, and tell which jobs ask to be built at once.
 */
import { isRecord, type JsonRecord } from '#contracts/json'
import { sceneLogger } from '#renderer/scene-engine/basics/logger'
import { allAtOnce, inTurn, isPending } from '#renderer/scene-engine/basics/pending'
import { kindKey, numeric, overlay, recordOf, recordsOf } from '#renderer/scene-engine/basics/values'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { recordDeployPhase } from './dispatch.ts'

export type DeployJob = {
  id: string
  phase: number
  /** Higher runs earlier within its phase. */
  priority: number
  kind: 'sync' | 'async'
  /** The scene is scheduled, but this record asks to be built at once. */
  forceImmediate: boolean
  run: () => unknown
}

export type DeployProgress = { done: number; total: number; phase: number; id: string }
export type ProgressOptions = { onProgress?: (progress: DeployProgress) => void }
export type DeploySchedulerConfig = ReturnType<typeof resolveDeploySchedulerConfig>

/**
 * The order of this list is the order of building. A record whose phase is not in it, such as 0,
 * gets no job.
 */
export const DEPLOY_PHASES = [2, 3, 4]

/** The scene's `deployScheduler`, with a record's own laid over it. */
export function resolveDeploySchedulerConfig(sceneConfig?: JsonRecord, override?: unknown) {
  const given = overlay(sceneConfig?.deployScheduler, override)
  const mode = kindKey(given.mode)
  // Scheduling has to be asked for, and a refusal wins: `{}` is immediate, `{ enabled: true }` is
  // scheduled, `{ enabled: false, mode: 'scheduled' }` is immediate.
  const scheduled =
    given.enabled !== false && mode !== 'immediate' && (mode === 'scheduled' || given.enabled === true)
  // In immediate mode the given numbers are ignored, and the result holds the defaults.
  const source = scheduled ? given : {}
  const retry = recordOf(source.retry)
  // An explicit null counts as 0 and is then raised to the minimum, while a missing value takes
  // the fallback: `maxJobsPerFrame` becomes 1 for null and 12 when absent.
  const atLeast = (least: number, value: unknown, fallback: number) =>
    Math.max(least, value === null ? 0 : (numeric(value) ?? fallback))
  return {
    mode: scheduled ? 'scheduled' : 'immediate',
    policy: kindKey(source.policy) === 'timeslot' ? 'timeslot' : 'frameBudget',
    maxJobsPerFrame: Math.floor(atLeast(1, source.maxJobsPerFrame, 12)),
    maxFrameMs: atLeast(1, source.maxFrameMs, 8),
    fluxMs: atLeast(0, source.fluxMs, 10),
    density: Math.floor(atLeast(1, source.density, 10)),
    maxInFlightAsync: Math.floor(atLeast(1, source.maxInFlightAsync, 4)),
    retry: {
      maxAttempts: Math.floor(atLeast(0, retry.maxAttempts, 0)),
      backoffMs: atLeast(0, retry.backoffMs, 400),
    },
  } as const
}

export function buildPhasedDeployJobs(
  records: unknown[],
  build: (record: ObjectRecord) => unknown,
  phaseOf: (record: ObjectRecord) => number = recordDeployPhase,
  sceneConfig?: JsonRecord,
) {
  const modeWith = (override?: unknown) => resolveDeploySchedulerConfig(sceneConfig, override).mode
  const scheduled = modeWith() === 'scheduled'
  // The position is counted after `recordsOf` and before the phases are filtered, so a made-up id
  // need not match the index in the document's list.
  const jobs = recordsOf(records).map((record, position): DeployJob => {
    const { id, priority, deployScheduler } = record
    const phase = phaseOf(record)
    return {
      id: id && typeof id === 'string' ? id : `deploy-${phase}-${position}`,
      phase,
      priority: numeric(priority) ?? 0,
      kind: phase === 3 ? 'async' : 'sync',
      forceImmediate: scheduled && isRecord(deployScheduler) && modeWith(deployScheduler) === 'immediate',
      run: () => build(record),
    }
  })
  return DEPLOY_PHASES.flatMap(phase => jobs.filter(job => job.phase === phase))
}

/**
 * The sort is stable and works on a copy: jobs of equal phase and priority keep their order, and
 * the given array is left alone.
 */
export const sortJobs = (jobs: DeployJob[]) =>
  jobs.toSorted((a, b) => a.phase - b.phase || b.priority - a.priority)

/** One bad record never costs the others. */
export const warnJobFailed = (job: DeployJob, error: unknown) =>
  sceneLogger.warn('[deployScheduler] job failed:', job.id, error)

/** One after another, but for models, which load side by side. */
export async function runDeployJobsInOrder(jobs: DeployJob[], { onProgress }: ProgressOptions = {}) {
  let done = 0
  const perform = async (job: DeployJob) => {
    try {
      await job.run()
    } catch (error) {
      warnJobFailed(job, error)
    }
    // Failed jobs are counted too, so `done` still reaches `total` when some of them fail.
    onProgress?.({ done: ++done, total: jobs.length, phase: job.phase, id: job.id })
  }
  for (const phase of DEPLOY_PHASES) {
    const due = sortJobs(jobs).filter(job => job.phase === phase)
    // The first job speaks for its whole phase, since `buildPhasedDeployJobs` derives the kind
    // from the phase. An empty phase has no first job and passes through `inTurn` with nothing to
    // do.
    await (due[0]?.kind === 'async' ? allAtOnce : inTurn)(due, perform)
  }
}

export function runDeployJobsImmediately(jobs: DeployJob[]) {
  for (const job of sortJobs(jobs)) {
    try {
      const result = job.run()
      // Nobody awaits this promise, so its rejection has to be caught here; the loop has gone on
      // to the next job by then.
      if (isPending(result))
        result.catch(error => sceneLogger.warn('[deployScheduler] async job failed:', job.id, error))
    } catch (error) {
      warnJobFailed(job, error)
    }
  }
}

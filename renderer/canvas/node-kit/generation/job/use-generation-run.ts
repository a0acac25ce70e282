import { computed, onScopeDispose, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import type { NodeOutputs } from '#renderer/canvas/core/node/node-data'
import {
  cancelGenerationTool,
  getGenerationStatusTool,
} from '#renderer/canvas/node-kit/generation/generation-functions'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { GenerationFailure } from '#renderer/generation'
import { translateUi } from '#renderer/i18n'
import { showNodeErrorNotice } from '#renderer/kit'
import { changeJob, noJob, problemOf, type GenerationOutcome, type Job, type JobNews } from './job.ts'

export type GenerationRun = ReturnType<typeof useGenerationRun>

/** What agents are told of a node's job. */
export type JobStatus = { phase?: string; message?: string; requestId?: string }

export type GenerationRunOptions = {
  /** Stops the job that runs. */
  cancel: () => void
  /** The outputs as agents get them, such as with long texts cut short. */
  mapOutputs?: (outputs: NodeOutputs) => unknown
  /** While it has a `requestId`, a run that fails is only pending. */
  extraStatus?: () => JobStatus
  /** What is known of earlier work while nothing has run. */
  idleStatus?: () => (JobStatus & { status: GenerationOutcome; error?: string }) | undefined
  onChange?: (job: Job) => void
}

/** In a node's body: runs one generation at a time, and remembers how it ended. Agents can ask, and stop it. */
export function useGenerationRun(
  { outputs, nodeTools }: Pick<NodeContext, 'outputs' | 'nodeTools'>,
  { cancel, mapOutputs, extraStatus, idleStatus, onChange }: GenerationRunOptions,
) {
  const job = shallowRef(noJob)
  const generating = computed(() => job.value.outcome === 'running')
  let gone = false
  onScopeDispose(() => (gone = true), true)

  function hear(news: JobNews) {
    job.value = changeJob(job.value, news, Date.now())
    onChange?.(job.value)
  }

  function status() {
    const shown = { outputs: mapOutputs ? mapOutputs(outputs) : outputs }
    const { outcome, phase, message, cancelled, failure: cause } = job.value
    const earlier = outcome === 'idle' && idleStatus?.()
    if (earlier) return { ...earlier, ...shown }
    const open = ['running', 'pending'].includes(outcome) && {
      phase,
      message: translateUi(message),
      ...extraStatus?.(),
    }
    return {
      status: outcome,
      ...shown,
      ...open,
      ...(open && outcome === 'pending' && { requestId: open.requestId || cause?.requestId }),
      ...(cancelled && { cancelled }),
      ...(cause && { error: problemOf(job.value)?.text }),
    }
  }

  nodeTools.register({ ...getGenerationStatusTool, execute: status })
  nodeTools.register({
    ...cancelGenerationTool,
    execute() {
      const cancellationRequested = generating.value
      if (cancellationRequested) cancel()
      return { ...status(), cancellationRequested }
    },
  })

  return {
    job,
    hear,
    generating,
    outcome: computed(() => job.value.outcome),
    cancelled: computed(() => Boolean(job.value.cancelled)),
    problem: computed(() => (job.value.seen ? undefined : problemOf(job.value))),
    /** Gives what the work gives, and fails as it does. With `isNew` it orders a job. */
    async run<Result>(work: () => Promise<Result>, { isNew = false } = {}) {
      if (generating.value) throw failure('节点正在生成，请等待完成', 409)
      hear({ type: 'started', isNew })
      try {
        const result = await work()
        hear({ type: 'succeeded' })
        return result
      } catch (error) {
        const { requestId } = extraStatus?.() ?? {}
        hear({ type: 'failed', failure: error as GenerationFailure, requestId })
        throw error
      }
    },
    /** The user has seen how it ended. */
    dismiss: () => hear({ type: 'seen' }),
    /** Tells the user why a press has failed, unless the node shows it. */
    tell: (error: unknown, fallback: string) =>
      gone || job.value.failure === error || showNodeErrorNotice(error, fallback),
  }
}

import { computed, ref, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import type { NodeOutputs } from '#renderer/canvas/core/node/node-data'
import {
  cancelGenerationTool,
  getGenerationStatusTool,
} from '#renderer/canvas/node-kit/generation/generation-functions'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { GenerationFailure } from '#renderer/generation'
import { translateUi, translateUserError, userErrorText } from '#renderer/i18n'

/** "pending": the job may still be there. Whoever generates again only fetches its result. */
export type GenerationOutcome = 'idle' | 'running' | 'pending' | 'succeeded' | 'failed'

/** What went wrong, and what became of the credits where that is known. */
export type GenerationProblem = { text: string; billing: string }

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
  onStatus?: (change: { status: GenerationOutcome; error?: string }) => void
}

/** In a node's body: runs one generation at a time, and remembers how it ended. Agents can ask, and stop it. */
export function useGenerationRun(
  { outputs, nodeTools }: Pick<NodeContext, 'outputs' | 'nodeTools'>,
  { cancel, mapOutputs, extraStatus, idleStatus, onStatus }: GenerationRunOptions,
) {
  const task = () => extraStatus?.().requestId
  /** Of the last run. It outlasts its words on the node, which the user may dismiss. */
  let failed: { cause: GenerationFailure; error: string } | undefined
  const outcome = ref<GenerationOutcome>('idle')
  const cancelled = ref(false)
  const problem = shallowRef<GenerationProblem>()

  function settle(error: GenerationFailure, accepted: boolean) {
    const { name, generationPending, generationCancelled, errorExplanation } = error
    const pending = !generationCancelled && Boolean(generationPending || task())
    cancelled.value = name === 'AbortError' && !pending
    const known = translateUserError(errorExplanation?.billing ?? '')
    // the service has answered a cancel, so it had the job; and those words tell the cost themselves
    const billing = known || (accepted || pending || generationCancelled ? '' : translateUi('本次未扣积分。'))
    problem.value = { text: textOf(error, pending), billing }
    failed = { cause: error, error: problem.value.text }
    enter(pending ? 'pending' : 'failed')
  }

  function enter(status: GenerationOutcome) {
    outcome.value = status
    onStatus?.({ status, ...(failed && { error: failed.error }) })
  }

  function status() {
    const shown = { outputs: mapOutputs ? mapOutputs(outputs) : outputs }
    const earlier = outcome.value === 'idle' && idleStatus?.()
    if (earlier) return { ...earlier, ...shown }
    return {
      status: outcome.value,
      ...shown,
      ...(['running', 'pending'].includes(outcome.value) && extraStatus?.()),
      ...(outcome.value === 'pending' && { requestId: task() || failed?.cause.requestId }),
      ...(cancelled.value && { cancelled: true }),
      ...(failed && { error: failed.error }),
    }
  }

  nodeTools.register({ ...getGenerationStatusTool, execute: status })
  nodeTools.register({
    ...cancelGenerationTool,
    execute() {
      const cancellationRequested = outcome.value === 'running'
      if (cancellationRequested) cancel()
      return { ...status(), cancellationRequested }
    },
  })

  return {
    outcome,
    cancelled,
    problem,
    generating: computed(() => outcome.value === 'running'),
    /** Gives what the work gives, and fails as it does. A job that the service never accepted has cost nothing. */
    async run<Result>(work: () => Promise<Result>, isAccepted = () => true) {
      if (outcome.value === 'running') throw failure('节点正在生成，请等待完成', 409)
      cancelled.value = false
      problem.value = failed = undefined
      enter('running')
      try {
        const result = await work()
        enter('succeeded')
        return result
      } catch (error) {
        settle(error as GenerationFailure, isAccepted())
        throw error
      }
    },
    /** Whether the last run ended with this failure: then `problem` tells of it. */
    endedWith: (error: unknown) => failed?.cause === error,
    /** The user has read it. */
    dismiss: () => (problem.value = undefined),
  }
}

function textOf(error: GenerationFailure, pending: boolean) {
  const { name, generationPending, generationCancelled } = error
  if (pending && !generationPending) return translateUi('原任务尚未确认，请继续取回，不会重新生成。')
  if (name === 'AbortError' && !pending && !generationCancelled) return translateUi('生成已取消')
  return userErrorText(error) || translateUi('生成失败')
}

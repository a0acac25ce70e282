import { computed, ref, shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import { translateUi, translateUserError, userErrorText, type GenerationFailure } from '#renderer/shell'

/** "pending": the job may still be there. Whoever generates again only fetches its result. */
export type GenerationOutcome = 'idle' | 'running' | 'pending' | 'succeeded' | 'failed'

/** What went wrong, and what became of the credits where that is known. */
export type GenerationProblem = { text: string; billing: string }

export type GenerationRun = ReturnType<typeof useGenerationRun>

/** Runs one generation of a node at a time, and remembers how it ended. `task` gives the job that the node is bound to. */
export function useGenerationRun(task: () => unknown) {
  const outcome = ref<GenerationOutcome>('idle')
  const cancelled = ref(false)
  const problem = shallowRef<GenerationProblem>()

  function settle(error: GenerationFailure, accepted: boolean) {
    const { name, generationPending, generationCancelled, errorExplanation } = error
    const pending = !generationCancelled && Boolean(generationPending || task())
    cancelled.value = name === 'AbortError' && !pending
    const known = translateUserError(errorExplanation?.billing ?? '')
    const billing = known || (accepted || pending ? '' : translateUi('本次未扣积分。'))
    problem.value = { text: textOf(error, pending), billing }
    outcome.value = pending ? 'pending' : 'failed'
  }

  return {
    outcome,
    cancelled,
    problem,
    generating: computed(() => outcome.value === 'running'),
    /**
     * Never fails for what becomes of the work: that is in `outcome` and `problem`. A job that the service never
     * accepted has cost nothing.
     */
    async run(work: () => Promise<void>, isAccepted = () => true) {
      if (outcome.value === 'running') throw failure('节点正在生成，请等待完成', 409)
      outcome.value = 'running'
      cancelled.value = false
      problem.value = undefined
      try {
        await work()
        outcome.value = 'succeeded'
      } catch (error) {
        settle(error as GenerationFailure, isAccepted())
      }
    },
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

import { OTHER_ACCOUNT } from '#contracts/generation/generation-owners'
import { isFruitless, isWaiting, type GenerationPhase } from '#contracts/generation/generation-rules'
import type { GenerationFailure } from '#renderer/generation'
import { translateUi, translateUserError, userErrorText } from '#renderer/i18n'

/** "pending": the job may still be there. Whoever generates again only fetches its result. */
export type GenerationOutcome = 'idle' | 'running' | 'pending' | 'succeeded' | 'failed'

/** A node's generation, from the press of a button to the words about its end. */
export type Job = {
  outcome: GenerationOutcome
  /** How far it came, as the service tells it. It stays "submitting" until there is word that it was taken. */
  phase: GenerationPhase
  /** It never runs backwards. */
  percent: number | null
  message: string
  startedAt: number
  /** When the waiting was over. */
  madeSince?: number
  /** With which it ended. */
  failure?: GenerationFailure
  /** By the user, who is free to order anew. */
  cancelled?: boolean
  /** The service has never had it. */
  free?: boolean
  /** The user has seen how it ended. */
  seen?: boolean
}

export type JobNews =
  /** `isNew`: it is about to be ordered. */
  | { type: 'started'; isNew?: boolean }
  | { type: 'told'; phase: GenerationPhase; percent?: number | null; message?: string; orderedAt?: number }
  | { type: 'succeeded' }
  /** `requestId` is that of a job which the node still waits for. */
  | { type: 'failed'; failure: GenerationFailure; requestId?: string }
  | { type: 'seen' }

export const noJob: Job = { outcome: 'idle', phase: 'submitting', percent: null, message: '', startedAt: 0 }

/** What a piece of news makes of a job. */
export function changeJob(job: Job, news: JobNews, now: number): Job {
  switch (news.type) {
    case 'started':
      return { ...noJob, outcome: 'running', startedAt: now, free: news.isNew }
    case 'told': {
      const { phase, percent, message = '', orderedAt = Infinity } = news
      if (isFruitless({ status: phase })) return job // the failure that follows tells more
      const startedAt = Math.min(job.startedAt, orderedAt) // another page may have ordered it
      const next = { ...job, phase, message, startedAt, free: job.free && phase === 'submitting' }
      // what waits again is the next one of several
      if (isWaiting(phase)) return { ...next, percent: null, madeSince: undefined }
      const most = percent == null ? job.percent : Math.max(percent, job.percent ?? 0)
      return { ...next, percent: most, madeSince: job.madeSince ?? now }
    }
    case 'succeeded':
      return { ...job, outcome: 'succeeded' }
    case 'failed': {
      const { failure, requestId } = news
      const { name, generationPending, generationCancelled } = failure
      const isPending = !generationCancelled && Boolean(generationPending || requestId)
      return {
        ...job,
        outcome: isPending ? 'pending' : 'failed',
        failure,
        cancelled: name === 'AbortError' && !isPending,
        // a service that has cancelled or ended a job had it, and tells the cost
        free: job.free && !isPending && !generationCancelled && !failure.requestId,
      }
    }
    case 'seen':
      return { ...job, seen: true }
  }
}

/** What a node shows of its job. */
export function stageOf({ outcome, phase, cancelled, seen }: Job) {
  if (outcome === 'running')
    return isWaiting(phase) || phase === 'saving' || phase === 'cancelling' ? phase : 'running'
  if (seen) return 'idle'
  return cancelled ? 'cancelled' : outcome
}

/** The node's job is another account's. Nobody has to wait for that: the node can be used again, or removed. */
export const isOthersJob = (failure?: GenerationFailure) => failure?.code === OTHER_ACCOUNT

/** What went wrong, and what became of the credits where that is known. */
export function problemOf({ outcome, failure, cancelled, free }: Job) {
  if (!failure) return
  if (isOthersJob(failure))
    return {
      text: userErrorText(failure),
      billing: translateUi('结果会存入该账号的生成历史；此节点可以重新生成，也可以删除。'),
    }
  const { generationPending, generationCancelled, errorExplanation } = failure
  const text =
    outcome === 'pending' && !generationPending
      ? translateUi('原任务尚未确认，请继续取回，不会重新生成。')
      : cancelled && !generationCancelled
        ? translateUi('生成已取消')
        : userErrorText(failure) || translateUi('生成失败')
  const billing = translateUserError(errorExplanation?.billing ?? '')
  return { text, billing: billing || (free ? translateUi('本次未扣积分。') : '') }
}

import { explainUserError } from '#contracts/error-copy/error-explanation'
import { fillPlain, msg, type Message } from '#contracts/i18n/message'
import type { GenerationJob } from '#contracts/generation/generation-records'

/** What a failure of a generation may carry beside its message. */
export type GenerationFailure = Error & {
  status?: number
  code?: string
  requestId?: string
  activeRequestId?: string
  /** The job may still run, or be finished: resume it, never order it again. */
  generationPending?: boolean
  generationCancelled?: boolean
  errorExplanation?: GenerationJob['errorExplanation']
  scopeChanged?: boolean
}

function generationFailure(
  message: string | Message,
  details: Partial<GenerationFailure>,
): GenerationFailure {
  return Object.assign(new Error(typeof message === 'string' ? message : fillPlain(message)), details)
}

/** For a job of which only the request id is certain. */
export function generationPendingError(cause: unknown, requestId: string) {
  return generationFailure('原任务尚未确认，请继续取回，不会重新生成。', {
    cause,
    name: cause instanceof Error ? cause.name : 'Error',
    generationPending: true,
    requestId,
  })
}

/** The user stopped waiting, and the job may have gone on. */
export function stoppedWaitingError(requestId: string, status?: string) {
  const isDone = status === 'succeeded' || status === 'saving'
  return generationFailure(
    isDone
      ? '生成已完成，已停止等待；点击继续取回原结果，不会重新生成。'
      : '取消尚未确认，原任务可能仍在进行；点击继续取回并核对原任务。',
    { name: 'AbortError', generationPending: true, requestId },
  )
}

/** The failure of a job that has ended without a result. */
export function endedError(job: GenerationJob, requestId: string, fallback: string) {
  if (job.status === 'cancelled') return cancelledError(job)
  const { error, status: generationStatus, chargedPoints, reservedPoints } = job
  const { billing } = explainUserError(error, { generationStatus, chargedPoints, reservedPoints })
  const errorExplanation = { billing, ...job.errorExplanation }
  return generationFailure(error || fallback, { errorExplanation, requestId })
}

function cancelledError(job: GenerationJob) {
  const charged = job.chargedPoints ?? job.charged_points
  const reserved = job.reservedPoints ?? job.reserved_points
  return generationFailure(cancelledText(charged, Number(reserved) > 0), {
    name: 'AbortError',
    generationCancelled: true,
  })
}

function cancelledText(charged: unknown, wasReserved: boolean) {
  if (typeof charged !== 'number' || !(charged >= 0)) return '生成已取消；费用请查看生成记录。'
  if (charged > 0) return msg`生成已取消 · 本次已扣 ${charged} 积分。`
  return wasReserved ? '生成已取消 · 本次未扣积分，预扣积分已退还。' : '生成已取消 · 本次未扣积分。'
}

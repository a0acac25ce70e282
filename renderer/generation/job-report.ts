import type { GenerationJob } from '#contracts/generation/generation-records'
import { phaseOf } from '#contracts/generation/generation-rules'
import { tellPage } from '#renderer/page'
import type { FollowedRequest } from './generation-requests.ts'

/** Tells the caller where a job is, and the studio what the account has left. */
export function reportJob({ onStatus }: FollowedRequest, job: GenerationJob) {
  const phase = phaseOf(job) ?? 'queued'
  const says = phase === 'saving' || phase === 'confirming' // what it waits for
  const orderedAt = Date.parse(job.created_at ?? '') || undefined
  onStatus?.(phase, progressOf(job.progress), says ? (job.error ?? '') : '', orderedAt)
  if (Number.isFinite(job.balance)) tellPage('quorvex:points', { points: job.balance })
}

/** In whole percent. Services also write it as "42%", or in a record of its own. */
export function progressOf(progress: unknown): number | null {
  const value = (progress as { progress?: unknown } | undefined)?.progress ?? progress
  if (typeof value !== 'number' && !(typeof value === 'string' && value.trim())) return null
  const percent = Number(String(value).replace('%', ''))
  return percent >= 0 && percent <= 100 ? Math.round(percent) : null
}

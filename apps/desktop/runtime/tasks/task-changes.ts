import { userFacingError } from '#contracts/error-copy/user-facing-error'
import { failure } from '#contracts/errors'
import type {
  GenerationErrorExplanation,
  GenerationJob,
  GenerationMediaItem,
} from '#contracts/generation/generation-records'
import type { JsonRecord } from '#contracts/json'
import { upstreamImageError } from '#contracts/generation/image-error'
import { mediaErrorEvidence } from '#contracts/generation/media-error'
import { DELIVERY_STATES } from '#contracts/generation/media-delivery'
import { normalizeReferenceHistory } from '#contracts/generation/reference-history'
import {
  canTransition,
  hasEnded,
  isGivenUp,
  isServiceStatus,
  isUnanswered,
} from '#contracts/generation/generation-rules'
import { isDiskFull, isUnwritable } from '#runtime-core/disk-trouble'
import { wasNeverSent } from '#runtime-core/model-transport'
import { taskRequestFingerprint } from './task-fingerprint.ts'
import type { GenerationTaskRecord, TaskFile, TaskResult } from './task-record.ts'
import { isLost } from './task-record.ts'

/** A task and what has happened give its next state; undefined leaves it as it is. */
type Change = TaskResult | undefined

/** How long the cloud may say that it doesn't know a job, before that is believed. */
const UNKNOWN_MS = 10 * 60_000

/** A job that the cloud has lost is asked about for as long as the cloud would keep its results. */
export const LOST_MS = 24 * 3_600_000
const LOST_PAUSE_MS = 60_000

/** The end of a pause is yet to come. One that is further off comes from a clock that was set back since. */
export const isAhead = (end = 0, longest: number, now: number) => end > now && end - now <= longest

/** What stays of an order, to know it again and to show it. */
export function summarizeRequest(requestId: string, request: JsonRecord): TaskResult {
  const { model, prompt, referenceHistory } = request
  return {
    requestId,
    status: 'submitting',
    model: typeof model === 'string' ? model : '',
    prompt: typeof prompt === 'string' ? prompt : '',
    referenceHistory: normalizeReferenceHistory(referenceHistory),
    requestFingerprintVersion: 1,
    requestFingerprint: taskRequestFingerprint(request),
    submissionPhase: 'preparing',
  }
}

/** A longer order, such as one with a picture in it, doesn't outlast the app. */
const LONGEST_ORDER = 256 * 1024

/** From here on the cloud may have the job. */
export function beginSubmission({ result }: GenerationTaskRecord, order: JsonRecord): Change {
  const kept = JSON.stringify(order).length < LONGEST_ORDER ? order : undefined
  return result.submissionPhase && { ...result, submissionPhase: undefined, order: kept }
}

/** Nobody wants an order to go out any more that was placed long before the app was started again. */
export const orderToRepeat = (task: GenerationTaskRecord, now: number) =>
  isUnanswered(task) && now - Date.parse(task.created_at) < UNKNOWN_MS ? task.result.order : undefined

export type CloudFailure = {
  message: string
  status?: number
  errorExplanation?: GenerationErrorExplanation
  submissionNotStarted?: boolean
  /** The job that keeps the cloud from taking this one. */
  activeRequestId?: string
  /** What a model has answered, where the cloud has no words for it. */
  payload?: JsonRecord
  /** Something on the way has turned the order away, such as a company's filter; perhaps only once the cloud had taken it. */
  blocked?: boolean
  cause?: unknown
}

/** The cloud has turned the order away. */
export const isRefusal = ({ status = 0, submissionNotStarted, blocked }: CloudFailure) =>
  submissionNotStarted === true || (!blocked && status >= 400 && status < 500 && status !== 408)

/** Only a refusal, or that the cloud was never reached, means that it hasn't taken the job. */
function wasNeverTaken({ result }: GenerationTaskRecord, error: CloudFailure) {
  return Boolean(result.submissionPhase) || isRefusal(error) || wasNeverSent(error)
}

/** For the page, to which any other status would mean that the cloud may have the job. */
export function notOrdered(error: CloudFailure) {
  const { status = 0, blocked, payload, errorExplanation } = error
  const message = payload ? upstreamImageError(status, payload).message : error.message
  if (status === 429)
    return failure(userFacingError(message, { status }), status, { cause: error, errorExplanation })
  const isOwnWord = status > 0 && !blocked
  if (isOwnWord && !payload && status >= 400 && status < 500 && status !== 408) return error
  const told = isOwnWord ? message : '暂时连不上生成服务，本次没有发送。请检查网络后再试'
  return failure(told, 424, { cause: error })
}

export function failSubmission(task: GenerationTaskRecord, error: CloudFailure): Change {
  if (task.status !== 'submitting') return
  return wasNeverTaken(task, error) ? refuse(task, error) : leaveInDoubt(task, error)
}

/** Nobody knows whether the cloud has taken the order. It goes out again until that is known. */
export const leaveInDoubt = ({ result }: GenerationTaskRecord, error?: CloudFailure): TaskResult => ({
  ...result,
  ok: false,
  status: 'confirming',
  submissionUncertain: true,
  error:
    (error?.status ?? 0) >= 500 ? '生成服务繁忙或暂时不可用，正在继续提交' : '提交结果待确认，正在查询原任务',
  evidence: error ? mediaErrorEvidence(error) : result.evidence,
})

/** The cloud hasn't taken the order, and won't. */
export function refuse({ status, result }: GenerationTaskRecord, error: CloudFailure): Change {
  if (!isUnanswered({ status })) return
  const { message, errorExplanation, status: answer, activeRequestId } = notOrdered(error) as CloudFailure
  return {
    ...result,
    ok: false,
    status: 'failed',
    submissionPhase: undefined,
    submissionUncertain: false,
    order: undefined,
    missing: undefined,
    refusal: { status: answer, activeRequestId, errorExplanation },
    error: message,
    errorExplanation,
    evidence: mediaErrorEvidence(error),
  }
}

/** The app ended before there was word of the order. */
export const interruptSubmission = (task: GenerationTaskRecord): Change =>
  task.status === 'submitting' ? leaveInDoubt(task) : undefined

/** The app ended before anything was sent. */
export function interruptPreparation({ result }: GenerationTaskRecord): Change {
  if (!result.submissionPhase) return
  const error = '准备已中断，尚未提交生成，请重新发起'
  return { ...result, submissionPhase: undefined, ok: false, status: 'failed', error }
}

/** What was never sent is cancelled at once; for anything else the cloud has to be asked. */
export function requestCancellation(task: GenerationTaskRecord): Change {
  const { status, result } = task
  if (hasEnded(result) || status === 'saving' || result.cancellationRequested) return
  return result.submissionPhase
    ? { ...result, submissionPhase: undefined, ok: true, status: 'cancelled' }
    : { ...result, cancellationRequested: true }
}

/** Whoever cancels is told that it is so, though nobody knows yet. */
export const giveUp = ({ result }: GenerationTaskRecord): Change =>
  isGivenUp(result) ? { ...result, givenUp: true } : undefined

export function assertTaskReply(
  { request_id }: GenerationTaskRecord,
  reply: unknown,
): asserts reply is TaskResult {
  const { requestId, status } = (reply ?? {}) as GenerationJob
  if (requestId !== request_id || !isServiceStatus(status))
    throw failure('任务查询回执不完整，将继续查询原任务', 502)
}

/** Takes over what the cloud tells, unless it is older than what is known. A finished job is "saving" from here. */
export function takeReply(task: GenerationTaskRecord, reply: TaskResult): Change {
  const { status, result } = task
  if (hasEnded(result) && !isLost(task)) return
  const next = reply.status === 'succeeded' ? 'saving' : reply.status
  // what was said to have failed may still turn out to run
  if (next !== status && status !== 'failed' && !canTransition(status, next)) return
  const job = mergeReply(result, reply)
  if (result.abandoned && reply.status === 'succeeded')
    return { ...job, status: 'cancelled', images: [], video: null }
  if (reply.status !== 'succeeded') return job
  if (reply.parameters?.desktopMediaExpiredAt)
    return {
      ...job,
      status: 'expired',
      error: '生成文件暂存期已结束，服务器已清理；已保存的设备文件不受影响',
    }
  const { savingRetry, localDownload } = result
  const { localDownload: _saved, ...source } = job
  return {
    ...job,
    status: 'saving',
    images: [],
    video: null,
    localDownload: {
      version: 1,
      requestId: task.request_id,
      source,
      files: localDownload?.files ?? [],
    },
    ...(savingRetry && { savingRetry, error: result.error }),
  }
}

function mergeReply(result: TaskResult, { accessToken: _secret, ...reply }: TaskResult): TaskResult {
  const { requestFingerprint, requestFingerprintVersion, orderedBy } = result
  const { localDownload, cancellationRequested, givenUp, abandoned } = result
  const histories = [result, reply, reply.parameters ?? {}].map(({ referenceHistory }) => referenceHistory)
  return {
    model: result.model,
    ...reply,
    prompt: result.prompt || reply.prompt,
    referenceHistory: normalizeReferenceHistory(histories.find(history => history)),
    requestFingerprint,
    requestFingerprintVersion,
    orderedBy,
    localDownload,
    givenUp,
    abandoned,
    cancellationRequested: (cancellationRequested && !hasEnded(reply)) || undefined,
  }
}

/** The cloud says that it doesn't know the job. */
export function noteMissing(task: GenerationTaskRecord, now: number): Change {
  const { result } = task
  if (isLost(task)) return { ...result, missing: { ...result.missing!, askAgain: now + LOST_PAUSE_MS } }
  const isNoted = result.missing && result.missing.since <= now
  return hasEnded(result) || isNoted ? undefined : { ...result, missing: { since: now } }
}

/** The cloud has said something else than "unknown", so the job may well be there. */
export const forgetMissing = (task: GenerationTaskRecord): Change =>
  task.result.missing && !isLost(task) ? { ...task.result, missing: undefined } : undefined

export const isLongMissing = ({ result: { missing } }: GenerationTaskRecord, now: number) =>
  missing !== undefined && now - missing.since >= UNKNOWN_MS

/** A job that was lost is asked about now and then. */
export const waitsForLost = ({ result: { missing } }: GenerationTaskRecord, now: number) =>
  isAhead(missing?.askAgain, LOST_PAUSE_MS, now)

/**
 * The cloud has said for long enough that it doesn't know the job. It has never had one that it didn't confirm; but
 * nobody knows what has become of one that it did, nor what it has cost.
 */
export function settleMissing(task: GenerationTaskRecord, now: number): Change {
  const { status, result } = task
  if (!isLongMissing(task, now) || status === 'saving' || hasEnded(result)) return
  const certain: TaskResult = {
    ...withoutCost(result),
    order: undefined,
    missing: undefined,
    submissionUncertain: false,
    parameters: result.parameters && { ...result.parameters, submissionUncertain: false },
  }
  if (result.cancellationRequested) return { ...certain, ok: true, status: 'cancelled', error: '' }
  if (isUnanswered(task))
    return { ...certain, ok: false, status: 'failed', error: '没有找到这条生成任务，本次未扣费，请重新发起' }
  return {
    ...certain,
    ok: false,
    status: 'failed',
    missing: { since: now },
    error: '生成服务找不到这条任务了；如果它后来完成，结果会自动存入项目。',
    errorExplanation: MAYBE_PAID,
  }
}

const MAYBE_PAID = { billing: '可能已经扣费，重新生成前请先查看积分记录。' }

/** What the cloud said of the cost before the end says nothing of an end that it didn't tell. */
const withoutCost = (result: TaskResult): TaskResult => ({
  ...result,
  points: undefined,
  reservedPoints: undefined,
  reserved_points: undefined,
  chargedPoints: undefined,
  charged_points: undefined,
})

/** The project has gone. What the cloud still does for it is cancelled, as far as that is possible. */
export function abandon(task: GenerationTaskRecord): Change {
  const { result, status } = task
  if (hasEnded(result)) return isLost(task) ? { ...result, missing: undefined } : undefined
  if (result.submissionPhase) return requestCancellation(task)
  if (status === 'saving')
    return { ...result, ...result.localDownload?.source, status: 'cancelled', images: [], video: null }
  return { ...result, abandoned: true, cancellationRequested: true }
}

/** The cloud no longer holds the job. */
export function expire(task: GenerationTaskRecord, { message, errorExplanation }: CloudFailure): Change {
  const { status, result } = task
  if (hasEnded(result)) return
  const { delivery } = result
  const isPaid = status === 'saving' // the cloud has told its end, and the cost
  return {
    ...(isPaid ? result : withoutCost(result)),
    ok: true,
    status: 'expired',
    submissionUncertain: false,
    images: [],
    video: null,
    error: message,
    errorExplanation: errorExplanation ?? (isPaid ? undefined : MAYBE_PAID),
    delivery: delivery?.target === 'desktop' ? { ...delivery, status: DELIVERY_STATES.EXPIRED } : delivery,
  }
}

/** In the transaction that stores the file, so that no file is there without its task knowing. */
export function recordFile({ status, result }: GenerationTaskRecord, file: TaskFile): Change {
  const isSame = (other: TaskFile) => other.index === file.index && other.path === file.path
  const { localDownload } = result
  const isExpected = status === 'saving' || (status === 'succeeded' && localDownload?.files.some(isSame))
  if (!isExpected || !localDownload) throw failure('本地任务已变化，文件保存已停止', 409)
  const others = localDownload.files.filter(({ index }) => index !== file.index)
  return { ...result, localDownload: { ...localDownload, files: [...others, file] } }
}

const savingErrors: [applies: (error: unknown) => boolean, text: string][] = [
  [isDiskFull, '生成已完成，此设备空间不足；请释放空间，应用会自动继续保存，不会重新生成。'],
  [
    error => isUnwritable(error),
    '生成已完成，此设备文件无法写入；请检查保存位置的写入权限，应用会自动继续保存。',
  ],
]

const LONGEST_PAUSE_MS = 300_000

/** Results that couldn't be saved wait a little. */
export const waitsToSave = ({ result }: GenerationTaskRecord, now: number) =>
  isAhead(result.savingRetry?.at, LONGEST_PAUSE_MS, now)

/** The results wait at the cloud; the pauses between the tries grow from half a minute to five. */
export function postponeSaving(
  { status, result }: GenerationTaskRecord,
  error: unknown,
  now: number,
): Change {
  if (status !== 'saving') return
  const { cause } = (error ?? {}) as { cause?: unknown }
  const known = savingErrors.find(([applies]) => applies(error) || applies(cause))
  const attempt = Math.min(20, (result.savingRetry?.attempt ?? 0) + 1)
  const pause = Math.min(LONGEST_PAUSE_MS, 30_000 * 2 ** (attempt - 1))
  return {
    ...result,
    error:
      known?.[1] ??
      '生成已完成，文件暂未保存到此设备；请检查网络和此设备存储，应用会自动取回原任务，不会重新生成。',
    savingRetry: { attempt, at: now + pause },
    evidence: mediaErrorEvidence(error),
  }
}

/** All results are project files. */
export function finishSaving(
  { status, kind, result }: GenerationTaskRecord,
  media: GenerationMediaItem[],
): Change {
  const source = result.localDownload?.source
  if (status !== 'saving' || !source) throw failure('本地任务已变化，结果保存已停止', 409)
  const { delivery } = source
  const [video] = media
  return {
    ...source,
    status: 'succeeded',
    localDownload: result.localDownload,
    delivery: delivery?.target === 'desktop' ? { ...delivery, status: DELIVERY_STATES.SAVED } : delivery,
    ...(kind === 'image'
      ? { images: media }
      : { video: { ...video, metadata: { ...video?.metadata, workspacePath: video?.path } } }),
  }
}

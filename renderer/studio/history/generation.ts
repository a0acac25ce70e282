import type { GenerationJob } from '#contracts/generation/generation-records'
import { isFruitless, isOpen, phaseOf } from '#contracts/generation/generation-rules'
import type { ProgressTracker, ProgressView } from '#renderer/models'

type Media = { url?: string; thumbnailUrl?: string; mime?: string }

/** A generation as the history lists it. */
export type Generation = Pick<
  GenerationJob,
  | 'requestId'
  | 'submissionUncertain'
  | 'cancellationRequested'
  | 'model'
  | 'prompt'
  | 'referenceHistory'
  | 'parameters'
  | 'progress'
  | 'startedAt'
  | 'duration'
  | 'points'
  | 'reservedPoints'
  | 'chargedPoints'
  | 'delivery'
  | 'error'
> & {
  id?: string
  kind?: 'image' | 'video'
  status?: string
  created_at?: string
  started_at?: string
  images?: Media[]
  video?: Media | null
  /** Results that are safe on this device although the service has dropped them. */
  localRecovery?: { saved: number; total: number; items: (Media & { index: number; path?: string })[] }
  cost?: { points?: number; reservedPoints?: number }
}

export type GenerationProgress = ProgressView & { status: string }

const statuses: Record<string, { label: string; phase?: string }> = {
  submitting: { label: '正在提交…' },
  confirming: { label: '提交结果待确认' },
  cancelling: { label: '正在取消…' },
  waiting: { label: '等待平台处理', phase: 'confirming' },
  queued: { label: '排队中' },
  running: { label: '生成中' },
  saving: { label: '正在保存…' },
  succeeded: { label: '已完成' },
  failed: { label: '失败' },
  cancelled: { label: '已取消' },
  expired: { label: '已过期', phase: 'failed' },
}

export const generationKey = ({ requestId, id }: Generation) => requestId ?? id ?? ''
export const isRunning = (job: Generation) => isOpen(job)
export const isVideo = ({ kind, video }: Generation) => kind === 'video' || Boolean(video)
/** Nobody knows yet whether it was accepted, or whether it still runs. */
export const isUnsure = (status: string) =>
  ['submitting', 'confirming', 'cancelling', 'waiting'].includes(status)

/** What it is doing, whatever its record says. */
export const currentStatus = (job: Generation) => phaseOf(job) ?? ''

/** A key of our texts. */
export function statusLabel(job: Generation) {
  const { localRecovery, error } = job
  if (localRecovery?.saved)
    return localRecovery.saved < localRecovery.total ? '部分已保存' : '文件已在此设备上'
  if (job.status === 'saving' && error) return '保存暂未完成'
  const status = currentStatus(job)
  return statuses[status]?.label ?? status
}

export function progressOf(job: Generation, tracker: ProgressTracker, now: number): GenerationProgress {
  const status = currentStatus(job)
  const { progress, startedAt, started_at, model = '', duration = 0 } = job
  const percent = String(progress ?? '').trim() === '' ? NaN : Number(progress)
  const seconds = secondsSince(startedAt ?? started_at, now)
  const view = tracker.view({
    phase: statuses[status]?.phase ?? (status in statuses ? status : 'running'),
    realPercent: Number.isFinite(percent) ? percent : null,
    elapsedSeconds: seconds,
    modelId: model,
    kind: isVideo(job) ? 'video' : 'image',
    durationSeconds: duration > 0 ? duration : undefined,
  })
  return { ...view, status }
}

export const secondsSince = (time: string | undefined, now: number) =>
  Math.max(0, Math.floor((now - Date.parse(time ?? '')) / 1000) || 0)

/** Credits held back while it runs, and taken in the end. Without a result, only the service can say what it took. */
export function costOf(job: Generation) {
  const { reservedPoints, chargedPoints, cost = {} } = job
  const points = isFruitless(job) ? undefined : job.points
  const reserved = isRunning(job) && job.status !== 'saving'
  const found = reserved
    ? (reservedPoints ?? cost.reservedPoints ?? points)
    : (chargedPoints ?? cost.points ?? points)
  const amount = String(found ?? '').trim() === '' ? NaN : Number(found)
  return { reserved, points: Number.isFinite(amount) ? amount : undefined }
}

/** A key of our texts; nothing for what isn't brought to this device. `gone` if its files aren't there any more. */
export function deliveryNote({ delivery, status }: Generation, gone = false) {
  if (gone) return '文件已删除，可能还在{trash}中'
  if (delivery?.target !== 'desktop') return ''
  if (delivery.status === 'saved') return '已保存到此设备'
  if (delivery.status === 'expired') return '暂存文件已过期'
  return status === 'succeeded' ? '等待桌面保存' : ''
}

export function thumbnailOf({ video, images, localRecovery }: Generation) {
  const [saved] = localRecovery?.items ?? []
  return video?.thumbnailUrl ?? images?.[0]?.thumbnailUrl ?? saved?.thumbnailUrl
}

/** All that it has to show, each thing once: a video before its pictures. */
export function mediaOf(job: Generation) {
  const { images = [], video, localRecovery } = job
  const of = (kind: 'image' | 'video') => (media: Media) => ({ ...media, kind })
  const saved = (localRecovery?.items ?? []).flatMap(item => {
    const kind = /^(image|video)\//.exec(item.mime ?? '')?.[1] as 'image' | 'video' | undefined
    return kind ? [{ ...item, kind }] : []
  })
  const all = [...images.map(of('image')), ...(video ? [video].map(of('video')) : []), ...saved]
  const media = all.flatMap((one, index) => {
    const { url } = one
    return url && all.findIndex(other => other.url === url) === index ? [{ ...one, url }] : []
  })
  return isVideo(job) ? media.sort((a, b) => Number(b.kind === 'video') - Number(a.kind === 'video')) : media
}

export type HistoryDay = {
  date?: Date
  jobs: Generation[]
  /** Unknown where other pages have more of the day. */ spent?: number
}

/** In the order in which they come, by the reader's calendar. */
export function groupByDay(
  jobs: Generation[],
  { page, pages }: { page: number; pages: number },
): HistoryDay[] {
  const groups = Map.groupBy(jobs, ({ created_at }) => {
    const time = new Date(created_at ?? '')
    return isNaN(time.getTime()) ? undefined : time.toDateString()
  })
  const days = [...groups].map(([day, ofDay]) => ({ date: day ? new Date(day) : undefined, jobs: ofDay }))
  return days.map((day, index) => {
    const whole = !(index === 0 && page > 1) && !(index === days.length - 1 && page < pages)
    const charged = day.jobs.map(job => (isRunning(job) ? 0 : (costOf(job).points ?? 0)))
    return { ...day, spent: whole ? charged.reduce((sum, points) => sum + points, 0) : undefined }
  })
}

import { ElMessage } from 'element-plus'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { JsonRecord } from '#contracts/json'
import { createDirectorJob, updateDirectorJob } from '#renderer/director/document/director-client'
import { localizeDirectorError } from '#renderer/director/errors'
import { translateUi } from '#renderer/i18n'
import { isCancellation } from '#renderer/kit'
import { BUSY, type DirectorState } from './director-state.ts'
import type { ExportKind } from './director-surroundings.ts'

export type ExportRequest = {
  kind: ExportKind
  /** Which still it is, for whoever shows that it is being made. */
  key?: string
  /** Of a video's node; a still's is named after its file. */
  label?: string
  aspect: number
  render(signal: AbortSignal): Promise<File>
  signal?: AbortSignal
  /** A job to go on with, in place of a new one. */
  jobId?: string
  /** All that is needed to do it again. */
  parameters?: JsonRecord
}

export type ExportResult =
  | { ok: true; nodeId: string; path: string; mimeType: string; aspect: number }
  | { ok: false; error: string; savedPath?: string }

const kindNames = { image: '图片', video: '视频' }

/** Whether an export can begin. It fails while the stage is busy, and tells the user of a kind that is off. */
export function canBeginExport(state: DirectorState, kind: ExportKind) {
  if (state.busy.value || state.running.value) throw failure(BUSY, 409)
  if (kind === 'video' ? state.exportingVideo.value : state.exportingImage.value) return false
  if (state.surroundings.canExport(kind)) return true
  ElMessage.error(translateUi(msg`请先启用${translateUi(kindNames[kind])}节点插件`))
  return false
}

/** Marks the stage as exporting until the answer is called. */
export function markExport(
  { exportingVideo, exportingImage, exportProgress }: DirectorState,
  kind: ExportKind,
  key: string,
) {
  const mark = (on: boolean) =>
    kind === 'video' ? (exportingVideo.value = on) : (exportingImage.value = on ? key : '')
  mark(true)
  if (kind === 'video') exportProgress.value = 0
  return () => void mark(false)
}

/** Renders a file into a new node, as a job that can be tried again. Nothing when it didn't begin, or lost its node. */
export async function exportToCanvasNode(
  state: DirectorState,
  refreshJobs: () => Promise<void>,
  request: ExportRequest,
): Promise<ExportResult | undefined> {
  const { kind, aspect, key = kind, label = translateUi('视频'), parameters = {} } = request
  const { store, nodeId, exportProgress } = state
  request.signal?.throwIfAborted()
  if (!canBeginExport(state, kind)) return undefined
  const target = state.surroundings.exportTarget(kind, aspect)
  const unmark = markExport(state, kind, key)
  const signal = AbortSignal.any([
    state.lifetime,
    target.takenOver,
    ...(request.signal ? [request.signal] : []),
  ])
  const { sessionId, revision: sourceRevision } = store
  const idempotencyKey = [sessionId, kind, target.nodeId].join(':')
  const jobId =
    request.jobId ??
    (
      await createDirectorJob({
        sessionId,
        nodeId,
        type: `${kind}-export`,
        sourceRevision,
        idempotencyKey,
        parameters,
      })
    )?.id

  let path: string | undefined
  try {
    await updateDirectorJob(jobId, { state: 'running', progress: 0 })
    await target.open(label, () => exportProgress.value)
    const file = await request.render(signal)
    signal.throwIfAborted()
    path = await target.write(file, signal)
    signal.throwIfAborted()
    await target.finish(file, path)
    if (kind === 'video') exportProgress.value = 100
    await updateDirectorJob(jobId, { state: 'succeeded', progress: 100, outputPaths: [path] })
    ElMessage.success({
      message: translateUi(msg`${translateUi(kindNames[kind])}已导出到画布`),
      grouping: true,
    })
    return { ok: true, nodeId: target.nodeId, path, mimeType: file.type, aspect }
  } catch (cause) {
    await updateDirectorJob(jobId, {
      state: signal.aborted ? 'cancelled' : 'failed',
      progress: signal.aborted ? exportProgress.value : 0,
      ...(path && { outputPaths: [path] }),
    })
    if (target.takenOver.aborted) return undefined
    const reason = localizeDirectorError(cause, '导出失败，请重试')
    const error = path ? translateUi(msg`${reason}；素材已保留`) : reason
    if (!state.isDisposed() && !isCancellation(cause)) ElMessage.error(error)
    return { ok: false, error, ...(path && { savedPath: path }) }
  } finally {
    target.close()
    if (jobId) await refreshJobs()
    unmark()
  }
}

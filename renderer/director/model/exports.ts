/*
 * Turns the stage into picture and video files, either as a canvas node backed by a stored job or
 * as a direct download. One pair of helpers prepares a render function that takes an abort signal;
 * the node path hands it to exportToCanvasNode, the download path runs it without a job. A job's
 * parameters are written so that resumeJob can read them back and repeat the export. One shared
 * variable stops running exports, another marks the job being repeated.
 */
import { ElMessage } from 'element-plus'
import { shallowRef } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import type { Still } from '#director-document/camera/still'
import { canRequeueJob, isExportJob, isJobOpen, type DirectorJob } from '#director-document/contract/jobs'
import { clamp } from '#director-document/math/vectors'
import { cameraViewSchema, viewOf, type CameraAnchor } from '#director-document/schema/camera'
import type { StoredPlan } from '#director-document/schema/plan'
import {
  listDirectorJobs,
  resumeDirectorJob,
  updateDirectorJob,
} from '#renderer/director/document/director-client'
import { exportPlanVideo } from '#renderer/director/stage/plan-video'
import { renderKeyframePng } from '#renderer/director/stage/stills'
import { translateUi } from '#renderer/i18n'
import { downloadBlob } from '#renderer/kit'
import type { DirectorState } from './director-state.ts'
import type { ExportKind } from './director-surroundings.ts'
import { canBeginExport, exportToCanvasNode, markExport, type ExportRequest } from './export-to-node.ts'

/** The plan is the selected one, unless one is named; the empty id is the base scene. */
export type ExportOptions = Pick<ExportRequest, 'signal' | 'jobId'> & { planId?: string }

/** Stills and videos of the stage, as nodes or downloads, and the jobs that record them. */
export function stageExports(state: DirectorState) {
  const { nodeId, data, store, look, lifetime, report } = state
  const durableJobs = shallowRef<DirectorJob[]>([])
  // The default applies to undefined alone. An empty id matches no plan, so the answer is
  // undefined, which stands for the base scene.
  const planOf = (planId = data.selectedPlanId) => store.plans.value.find(({ id }) => id === planId)

  /** Without those that ended on an earlier document: they can't be done again. */
  async function listJobs() {
    durableJobs.value = (await listDirectorJobs(nodeId)).filter(
      job => !canRequeueJob(job) || job.sourceRevision === store.revision,
    )
  }

  /** What an earlier window left open has no result that anybody knows. */
  async function refreshDirectorJobs() {
    await listJobs()
    const left = durableJobs.value.filter(
      job => job.sessionId !== store.sessionId && isExportJob(job) && isJobOpen(job),
    )
    // one that this window has taken up again still bears the other's name
    for (const { id, idempotencyKey } of left.filter(({ id }) => id !== resumed)) {
      // The key was joined as session, kind and node id, so 's1:video:n7' yields 'n7', the node
      // that export was meant to fill.
      state.surroundings.removeEmptyTarget(idempotencyKey.split(':').at(-1)!)
      await updateDirectorJob(id, {
        state: 'unknown',
        errorCode: 'renderer_closed',
        errorMessage: '上次导出窗口已关闭，结果需要重新确认',
      })
    }
    // The updates above changed stored states, so the list is fetched again to show them.
    if (left.length) await listJobs()
  }
  // The id of the job being repeated. It refuses a second resume meanwhile, and keeps
  // refreshDirectorJobs from closing that job as a leftover.
  let resumed: string | undefined

  /** From an anchor, the camera stands still. */
  function videoOf(plan: StoredPlan, aspect: number, anchor?: CameraAnchor) {
    // A single frame at time 0 replaces the plan's camera frames, in a copy that leaves the stored
    // plan alone.
    const filmed = anchor
      ? { ...plan, cameraFrames: [{ time: 0, view: viewOf(anchor), easing: 'smooth' as const }] }
      : plan
    const onProgress = (percent: number) => (state.exportProgress.value = percent)
    // Scene and look are read when rendering starts, not when the export is requested. The given
    // aspect overrides the stage's own.
    return (signal: AbortSignal) =>
      exportPlanVideo(store.scene.value, filmed, { ...look.value, aspect }, { signal, onProgress })
  }

  function pictureOf({ anchor, view, time }: Still, plan: StoredPlan | undefined, aspect: number) {
    // The position counts from 1, and 0 means no known anchor: the third anchor gives 3 and names
    // the file '关键帧 3', while 0 falls back to the source's name.
    const place = store.anchors.value.findIndex(({ id }) => id === anchor?.id) + 1
    const source = !plan ? '基础场景' : view ? '当前视角' : '动画镜头'
    const name = translateUi(place ? msg`关键帧 ${place}` : source)
    // An explicit view wins over the anchor, and an anchor that is no longer in the list is
    // ignored.
    const moment = { view: view ?? (place ? anchor : undefined), plan, time }
    return async (signal: AbortSignal) => {
      const picture = await renderKeyframePng(store.scene.value, moment, { ...look.value, aspect }, signal)
      return new File([picture], `${name}.png`, { type: picture.type })
    }
  }

  let stopping = new AbortController()
  // The stop signal is taken at the call, so a stop reaches the exports that have already begun
  // and not later ones.
  const toNode = ({ signal = lifetime, ...request }: ExportRequest) =>
    exportToCanvasNode(state, refreshDirectorJobs, {
      ...request,
      signal: AbortSignal.any([signal, stopping.signal]),
    })

  async function exportVideo(
    aspect: number,
    anchor?: CameraAnchor,
    { planId, ...options }: ExportOptions = {},
  ) {
    const plan = planOf(planId)
    if (!plan) return undefined
    const parameters = { kind: 'video', aspect, cameraId: anchor?.id ?? null, planId: plan.id }
    return toNode({
      ...options,
      kind: 'video',
      label: plan.name,
      aspect,
      parameters,
      render: videoOf(plan, aspect, anchor),
    })
  }

  function exportImage(still: Still, aspect: number, { planId, ...options }: ExportOptions = {}) {
    const { anchor, view, time } = still
    const plan = planOf(planId)
    // Without a plan the id is stored as '', not left out. On a resume, '' leads back to the base
    // scene, whereas a missing id would pick whichever plan is selected then.
    const parameters = {
      ...{ kind: 'image', aspect, cameraId: anchor?.id ?? null, time, planId: plan?.id ?? '' },
      ...(view && { view }),
    }
    const key = anchor?.id ?? 'animation-camera'
    return toNode({
      ...options,
      kind: 'image',
      key,
      aspect,
      parameters,
      render: pictureOf(still, plan, aspect),
    })
  }

  async function download(kind: ExportKind, render: ExportRequest['render'], fallback: string) {
    const unmark = markExport(state, kind, 'download')
    // The second handler reports a failed or stopped render instead of passing it on, so the mark
    // is cleared after that too.
    await render(AbortSignal.any([lifetime, stopping.signal])).then(
      file => downloadBlob(file, file.name),
      error => report(error, fallback),
    )
    unmark()
  }

  async function resumeJob(jobId: string) {
    const job = durableJobs.value.find(({ id }) => id === jobId)
    if (!job || !isExportJob(job) || resumed) return
    // A job made from another revision would render different content, so it leaves the list and
    // is refused.
    if (job.sourceRevision !== store.revision) {
      durableJobs.value = durableJobs.value.filter(other => other !== job)
      throw failure('画布节点已变化，请重新导出', 409)
    }
    const kind = job.type === 'video-export' ? 'video' : 'image'
    // Stored parameters have no guaranteed types, so each is checked before use.
    const { aspect, time, cameraId, planId, view } = job.parameters
    const options = { jobId, planId: typeof planId === 'string' ? planId : undefined }
    state.ensureDirectorReady()
    if (kind === 'video' && !planOf(options.planId)) throw failure('请先选择动画方案')
    if (!canBeginExport(state, kind)) return

    // Nothing is awaited between the check of this variable and its setting, so two quick requests
    // can't both get through.
    resumed = jobId
    try {
      // The busy flag covers just the requeueing. It must be released before the export starts,
      // because canBeginExport throws while it is set.
      if (!(await state.whileBusy(() => resumeDirectorJob(jobId))))
        throw failure('重试失败，请重新打开导演台')
      ElMessage.success(translateUi('已重新排队'))
      void listJobs()
      // A stored 25 becomes 10, and a value that isn't a finite number gives way to the stage's
      // current aspect.
      const frame = clamp(finiteOr(aspect, state.aspect.value), 0.1, 10)
      const anchor = store.anchors.value.find(({ id }) => id === cameraId)
      // Awaited so that the job stays marked until the export has ended, including the job refresh
      // at its end.
      if (kind === 'video') await exportVideo(frame, anchor, options)
      else {
        const still = { anchor, view: cameraViewSchema.safeParse(view).data }
        await exportImage({ ...still, time: Math.max(0, finiteOr(time, 0)) }, frame, options)
      }
    } finally {
      resumed = undefined
    }
  }

  return {
    ...{ durableJobs, refreshDirectorJobs, exportVideo, exportImage },
    exportToCanvasNode: toNode,
    stopExport() {
      // An aborted controller can't be used again, so a fresh one takes its place for the exports
      // that follow.
      stopping.abort()
      stopping = new AbortController()
    },
    resumeJob: (jobId: string) =>
      resumeJob(jobId).catch(error => report(error, '重试失败，请重新打开导演台')),

    // Does nothing without a selected plan or while another video is being made.
    async downloadVideo(aspect: number, anchor?: CameraAnchor) {
      const plan = planOf()
      if (plan && !state.exportingVideo.value)
        await download('video', videoOf(plan, aspect, anchor), '视频下载失败')
    },

    // Without a selected plan, this draws the base scene.
    async downloadImage(still: Still, aspect: number) {
      if (!state.exportingImage.value)
        await download('image', pictureOf(still, planOf(), aspect), '图片下载失败')
    },

    exportAsset: (file: File) => downloadBlob(file, file.name),
  }
}

/**
 * Number.isFinite doesn't convert, so the string '1.5' yields the fallback, as do null and NaN.
 */
const finiteOr = (value: unknown, otherwise: number) => (Number.isFinite(value) ? Number(value) : otherwise)

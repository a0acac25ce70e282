import { useIntervalFn, useTimeoutFn } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { msg } from '#contracts/i18n/message'
import { translateUi } from '#renderer/i18n'
import { describeGenerationProgress } from '#renderer/models'
import { isOthersJob, stageOf } from './job.ts'
import type { GenerationRun } from './use-generation-run.ts'

/** How long a node says that it is done. What went wrong stays until it is read. */
const DONE_MS = 2600

export type GenerationProgressOptions = {
  run: GenerationRun
  kind: 'image' | 'video'
  modelId: () => string
  /** Of the video that was ordered. */
  durationSeconds?: () => number | undefined
}

export type GenerationProgress = ReturnType<typeof useGenerationProgress>['value']

/** An order that is taken by then needs no word of the delay. */
const UNNOTICED_SECONDS = 5

/** The account has too few credits. */
const NOT_PAID = 402

const labels = {
  idle: '正在生成',
  submitting: '正在提交…',
  confirming: '提交结果待确认',
  cancelling: '正在取消…',
  queued: '排队等待中',
  running: '正在生成',
  saving: '正在保存…',
  pending: '已停止等待',
  succeeded: '完成',
  cancelled: '已取消',
}
const failedLabels = { image: '图片生成失败', video: '视频生成失败' }
const hints: Record<string, string> = {
  queued: '排队中取消会退回积分',
  running: '已发出的请求取消不退积分',
  saving: '已发出的请求取消不退积分',
}

/** What a node shows of its generation: a phase, a percentage that never runs backwards, and the time it takes. */
export function useGenerationProgress({ run, kind, modelId, durationSeconds }: GenerationProgressOptions) {
  const now = ref(0)
  const clock = useIntervalFn(() => (now.value = Date.now()), 1000, { immediate: false })
  const done = useTimeoutFn(run.dismiss, DONE_MS, { immediate: false })
  watch(run.outcome, outcome => {
    if (outcome === 'running') clock.resume()
    else clock.pause()
    if (outcome === 'succeeded') done.start()
    else done.stop()
  })

  return computed(() => {
    const job = run.job.value
    const phase = stageOf(job)
    const generating = run.generating.value
    const secondsSince = (time = now.value) => Math.max(0, Math.floor((now.value - time) / 1000))
    const view = describeGenerationProgress({
      phase,
      realPercent: job.percent,
      modelId: modelId(),
      kind,
      durationSeconds: durationSeconds?.(),
      elapsedSeconds: secondsSince(job.madeSince),
    })
    const waited = secondsSince(job.startedAt)
    const unsaved = phase === 'saving' && job.message
    const delayed = unsaved || (phase === 'confirming' && waited >= UNNOTICED_SECONDS && job.message)
    const failed = isOthersJob(job.failure) ? '其他账号的生成' : failedLabels[kind]
    const label = phase === 'failed' ? failed : unsaved ? '保存暂未完成' : labels[phase]
    const parts = {
      label: translateUi(label),
      detail: generating ? translateUi(msg`已等待 ${waited} 秒`) : '',
      message: delayed ? translateUi(job.message) : generating ? '' : (run.problem.value?.text ?? ''),
      hint: generating ? translateUi((!unsaved && hints[phase]) || '') : (run.problem.value?.billing ?? ''),
    }
    const percent = view.showPercent ? `${view.estimated ? '≈' : ''}${view.percent}%` : ''
    const text = [parts.label, percent, parts.detail, parts.message, parts.hint].filter(Boolean).join(' · ')
    const needsCredits = phase === 'failed' && job.failure?.status === NOT_PAID
    return { ...view, ...parts, phase, percentText: percent, text, needsCredits }
  })
}

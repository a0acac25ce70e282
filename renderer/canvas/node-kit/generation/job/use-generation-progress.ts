import { useIntervalFn, useTimeoutFn } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { msg } from '#contracts/i18n/message'
import { translateUi } from '#renderer/i18n'
import { createProgressTracker } from '#renderer/models'
import { isWaiting, stageOf } from './job.ts'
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

const labels = {
  idle: '正在生成',
  submitting: '正在提交…',
  confirming: '提交结果待确认',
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
  const tracker = createProgressTracker()
  const now = ref(0)
  const startedAt = ref(0)
  const runningSince = ref(0)
  const done = useTimeoutFn(run.dismiss, DONE_MS, { immediate: false })
  const clock = useIntervalFn(() => (now.value = Date.now()), 1000, { immediate: false })

  watch(
    run.generating,
    generating => {
      done.stop()
      if (!generating) {
        clock.pause()
        if (run.outcome.value === 'succeeded') done.start()
        return
      }
      tracker.reset()
      startedAt.value = now.value = Date.now()
      clock.resume()
    },
    { flush: 'sync' },
  )

  const stage = computed(() => stageOf(run.job.value))
  watch(
    () => isWaiting(stage.value),
    waiting => (runningSince.value = waiting ? 0 : Date.now()),
    { flush: 'sync' },
  )

  return computed(() => {
    const phase = stage.value
    const { percent: realPercent, message } = run.job.value
    const generating = run.generating.value
    const view = tracker.view({
      phase,
      realPercent,
      modelId: modelId(),
      kind,
      durationSeconds: durationSeconds?.(),
      elapsedSeconds: runningSince.value ? (now.value - runningSince.value) / 1000 : 0,
    })
    const unsaved = phase === 'saving' && message
    const label = phase === 'failed' ? failedLabels[kind] : unsaved ? '保存暂未完成' : labels[phase]
    const seconds = Math.floor((now.value - startedAt.value) / 1000)
    const parts = {
      label: translateUi(label),
      detail: generating ? translateUi(msg`已等待 ${seconds} 秒`) : '',
      message: unsaved ? translateUi(message) : generating ? '' : (run.problem.value?.text ?? ''),
      hint: generating ? translateUi((!unsaved && hints[phase]) || '') : (run.problem.value?.billing ?? ''),
    }
    const percent = view.showPercent ? `${view.estimated ? '≈' : ''}${view.percent}%` : ''
    const text = [parts.label, percent, parts.detail, parts.message, parts.hint].filter(Boolean).join(' · ')
    return { ...view, ...parts, phase, percentText: percent, text }
  })
}

import { useIntervalFn, useTimeoutFn } from '@vueuse/core'
import { computed, reactive, ref, watch } from 'vue'
import type { GenerationStatus } from '#contracts/generation/generation-records'
import { msg } from '#contracts/i18n/message'
import { translateUi } from '#renderer/i18n'
import { createProgressTracker } from '#renderer/models'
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

export type GenerationProgress = ReturnType<typeof useGenerationProgress>['progress']['value']

const labels = {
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
const isWaiting = (phase: string) => ['submitting', 'confirming', 'queued'].includes(phase)

/** What a node shows of its generation: a phase, a percentage that never runs backwards, and the time it takes. */
export function useGenerationProgress({ run, kind, modelId, durationSeconds }: GenerationProgressOptions) {
  /** Where the job is, as the service tells it. */
  const stage = reactive({ phase: 'queued' as GenerationStatus, percent: null as number | null, message: '' })
  const tracker = createProgressTracker()
  const now = ref(0)
  const startedAt = ref(0)
  const runningSince = ref(0)
  const done = useTimeoutFn(() => {}, DONE_MS, { immediate: false })
  const clock = useIntervalFn(() => (now.value = Date.now()), 1000, { immediate: false })

  watch(
    run.generating,
    generating => {
      if (!generating) {
        clock.pause()
        if (run.outcome.value === 'succeeded') done.start()
        return
      }
      done.stop()
      tracker.reset()
      Object.assign(stage, { phase: 'queued', percent: null, message: '' })
      startedAt.value = now.value = Date.now()
      clock.resume()
    },
    { flush: 'sync' },
  )

  const phase = computed(() => {
    if (run.generating.value) {
      const known = isWaiting(stage.phase) || stage.phase === 'saving'
      return known ? (stage.phase as 'queued' | 'submitting' | 'confirming' | 'saving') : 'running'
    }
    if (done.isPending.value) return 'succeeded'
    if (!run.problem.value) return 'idle'
    if (run.outcome.value === 'pending') return 'pending'
    return run.cancelled.value ? 'cancelled' : 'failed'
  })
  watch(
    () => isWaiting(phase.value),
    waiting => (runningSince.value = waiting ? 0 : Date.now()),
    { flush: 'sync' },
  )

  const progress = computed(() => {
    const shown = phase.value
    const generating = run.generating.value
    const view = tracker.view({
      phase: shown,
      realPercent: stage.percent,
      modelId: modelId(),
      kind,
      durationSeconds: durationSeconds?.(),
      elapsedSeconds: runningSince.value ? (now.value - runningSince.value) / 1000 : 0,
    })
    const unsaved = shown === 'saving' && stage.message
    const label =
      shown === 'failed'
        ? failedLabels[kind]
        : unsaved
          ? '保存暂未完成'
          : labels[shown === 'idle' ? 'running' : shown]
    const seconds = Math.floor((now.value - startedAt.value) / 1000)
    const parts = {
      label: translateUi(label),
      detail: generating ? translateUi(msg`已等待 ${seconds} 秒`) : '',
      message: unsaved ? translateUi(stage.message) : generating ? '' : (run.problem.value?.text ?? ''),
      hint: generating ? translateUi(hints[shown] ?? '') : (run.problem.value?.billing ?? ''),
    }
    const percent = view.showPercent ? `${view.estimated ? '≈' : ''}${view.percent}%` : ''
    const text = [parts.label, percent, parts.detail, parts.message, parts.hint].filter(Boolean).join(' · ')
    return { ...view, ...parts, phase: shown, percentText: percent, text }
  })

  return { progress, stage }
}

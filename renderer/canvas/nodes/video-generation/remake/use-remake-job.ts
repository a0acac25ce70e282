import { computed, type Ref } from 'vue'
import { useGenerationProgress } from '#renderer/canvas/node-kit/generation/job/use-generation-progress'
import { useGenerationRun } from '#renderer/canvas/node-kit/generation/job/use-generation-run'
import { useJobRemoval } from '#renderer/canvas/node-kit/generation/job/use-job-removal'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { VideoGenerationNodeData } from '#renderer/canvas/nodes/video-generation/settings/video-settings'
import { translateUi } from '#renderer/i18n'
import { isUnfinished, partInFlight } from './remake-run.ts'

export type RemakeJobOptions = {
  data: VideoGenerationNodeData
  modelId: () => string
  /** What is being done, in the user's language. */
  status: Readonly<Ref<string>>
  cancel: () => void
}

/** The making of all parts as one job of the node. What the service makes is one for each part, and noted there. */
export function useRemakeJob(context: NodeContext, { data, modelId, status, cancel }: RemakeJobOptions) {
  const part = () => partInFlight(data.segmentRemakeRun)
  const pending = computed(() => part() !== undefined)
  const run = useGenerationRun(context, {
    cancel,
    extraStatus: () => ({
      phase: data.segmentRemakeRun?.phase ?? 'editing',
      message: status.value,
      requestId: part()?.taskRequestId,
    }),
    idleStatus() {
      const phase = data.segmentRemakeRun?.phase
      if (!phase) return
      const ended = phase === 'complete' ? 'succeeded' : phase === 'paused' ? 'failed' : 'idle'
      const { taskRequestId: requestId, error: message = '' } = part() ?? {}
      return { status: requestId ? 'pending' : ended, phase, requestId, message }
    },
  })
  const progress = useGenerationProgress({
    run,
    kind: 'video',
    modelId,
    durationSeconds: () => (data.duration! > 0 ? data.duration : undefined),
  })
  return {
    run,
    /** What was made stays, whatever is still missing. */
    progress: computed(() => {
      const isHalfDone = progress.value.phase === 'failed' && isUnfinished(data.segmentRemakeRun)
      return isHalfDone ? { ...progress.value, label: translateUi('重拍尚未完成') } : progress.value
    }),
    pending,
    /** A remake's jobs are known from the start. */
    confirming: computed(() => false),
    deleting: useJobRemoval(context, { run, pending, cancel, keepsJobs: true }),
    cancel,
    tell: run.tell,
  }
}

import { until } from '@vueuse/core'
import { ref, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import { isWaiting } from '#contracts/generation/generation-rules'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { GenerationRun } from './use-generation-run.ts'

export type JobRemovalOptions = {
  run: GenerationRun
  /** There is a result to fetch. */
  pending: Readonly<Ref<boolean>>
  cancel: () => void
  /** A job isn't stopped for this, not even one that runs. */
  keepsJobs?: boolean
}

const UNFINISHED = '原任务尚未结束，请先继续取回或确认取消后再删除节点。'

/** A node leaves the canvas once its job has ended; until then nothing changes on it. Gives whether it is leaving. */
export function useJobRemoval(
  { nodeEvent }: Pick<NodeContext, 'nodeEvent'>,
  { run, pending, cancel, keepsJobs }: JobRemovalOptions,
) {
  const deleting = ref(false)
  nodeEvent.on('leave', () => {
    if (pending.value && (keepsJobs || !run.generating.value)) throw failure(UNFINISHED, 409)
    if (!run.generating.value) return
    const { phase } = run.job.value
    // an order may have been taken, and begun, before there is word of it; or its references are still on their way
    if (phase === 'confirming' || (phase === 'submitting' && pending.value)) return 'sent'
    return isWaiting(phase) ? 'free' : 'paid'
  })
  nodeEvent.on('delete', async () => {
    deleting.value = true
    try {
      cancel()
      await until(run.generating).toBe(false)
      if (pending.value) throw failure(UNFINISHED, 409)
    } finally {
      deleting.value = false
    }
  })
  return deleting
}

import { until } from '@vueuse/core'
import { ref, type Ref } from 'vue'
import { failure } from '#contracts/errors'
import { isWaiting } from '#contracts/generation/generation-rules'
import type { EndingJob } from '#renderer/canvas/core/node/node-events'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { stillWorking } from '#renderer/generation'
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
const SAVING = '生成结果正在保存，请稍后删除节点'

/** A node leaves the canvas once its job has ended; until then nothing changes on it. Gives whether it is leaving. */
export function useJobRemoval(
  { nodeEvent }: Pick<NodeContext, 'nodeEvent'>,
  { run, pending, cancel, keepsJobs }: JobRemovalOptions,
) {
  const deleting = ref(false)
  /** The answer with which somebody has decided that the node may go. */
  let told: EndingJob | undefined

  function ending(): EndingJob | undefined {
    if (pending.value && (keepsJobs || !run.generating.value)) throw failure(UNFINISHED, 409)
    if (!run.generating.value) return
    const { phase } = run.job.value
    if (phase === 'saving' && !keepsJobs) throw failure(SAVING, 409)
    // the node is bound before its order goes out; from then on it may begin before there is word of it
    if (phase === 'submitting' && !pending.value) return 'free'
    return isWaiting(phase) || phase === 'cancelling' ? 'sent' : 'paid'
  }

  nodeEvent.on('leave', () => (told = ending()))
  nodeEvent.on('delete', async () => {
    const hasGoneOut = told === 'free' && ending() === 'sent'
    if (hasGoneOut) throw stillWorking()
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

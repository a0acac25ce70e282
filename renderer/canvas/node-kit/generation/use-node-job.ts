import { until } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, ref, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { GenerationStatus } from '#contracts/generation/generation-records'
import { useCanvasWork, type CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { showNodeErrorNotice } from '#renderer/kit'
import type { FollowedRequest, GenerationClient, GenerationFailure, GenerationOutput } from '#renderer/shell'
import { useGenerationProgress } from './use-generation-progress.ts'
import { useGenerationRun } from './use-generation-run.ts'
import { useTaskBinding } from './use-task-binding.ts'

export type NodeJobOptions = {
  kind: 'image' | 'video'
  client: GenerationClient
  modelId: () => string
  /** Of the video that was ordered. */
  durationSeconds?: () => number | undefined
}

export type JobOrder = {
  /** New nodes for all results but the first. */
  extraNodeIds?: string[]
  /** What must stay as it is until the order goes out. */
  unchanged: () => unknown
  send: (request: FollowedRequest, work: CanvasWork, signal: AbortSignal) => Promise<GenerationOutput[]>
}

const CHANGED = '画布节点已变化，请重新操作'
const NOT_FOUND = '暂未找到原任务，请稍后继续取回，或查看生成历史。'

/**
 * The job of a generating node. It outlives the page: the node's next body fetches its results, and none is ordered
 * while there's one to fetch.
 */
export function useNodeJob(
  { node, outputs, nodeEvent }: NodeContext,
  { kind, client, modelId, durationSeconds }: NodeJobOptions,
) {
  const doors = {
    image: { find: client.findImageTask, resume: client.resumeImage, failed: '图片取回失败' },
    video: { find: client.findVideoTask, resume: client.resumeVideo, failed: '视频取回失败' },
  }[kind]
  const beginWork = useCanvasWork()
  const binding = useTaskBinding(node, kind)
  const run = useGenerationRun(() => node.data.taskRequestId)
  const { progress, stage } = useGenerationProgress({ run, kind, modelId, durationSeconds })

  const pending = computed(() => Boolean(node.data.taskRequestId) || run.outcome.value === 'pending')
  /** The main process is being asked for a job of this node. */
  const confirming = ref(false)
  const deleting = ref(false)
  let asked = false
  let gone = false
  let current = new AbortController()
  onScopeDispose(() => {
    gone = true
    current.abort()
  })

  function followed() {
    let accepted = false
    return {
      outputDirectory: nodeAssetFolder(node.id),
      onStatus(phase: GenerationStatus, percent: number | null, message: string) {
        Object.assign(stage, { phase, message, percent: percent ?? stage.percent })
        const ended = phase === 'failed' || phase === 'cancelled' || phase === 'expired'
        if (ended) binding.clear(String(node.data.taskRequestId))
        else accepted = true
      },
      // a closed canvas leaves its jobs running; the user's own stop cancels them
      shouldCancel: () => !gone,
      isAccepted: () => accepted,
    }
  }

  /** Goes on with the job that the node has already; false when there is none. */
  async function resume() {
    if (run.generating.value || confirming.value) return false
    if (!pending.value && (asked || outputs[kind])) return false
    const seen = () => [node.data.taskRequestId, outputs[kind]]
    const work = beginWork({ nodes: [node], unchanged: seen, message: CHANGED })
    confirming.value = true
    try {
      const found = await work.step(doors.find(nodeAssetFolder(node.id), work.signal))
      asked = true
      const requestId = found || node.data.taskRequestId
      if (requestId) {
        binding.recover(String(requestId))
        void fetchResults(String(requestId))
      } else if (pending.value) throw failure(NOT_FOUND, 404)
      return Boolean(requestId)
    } finally {
      confirming.value = false
    }
  }

  async function fetchResults(requestId: string) {
    const { signal } = (current = new AbortController())
    let unknown = false
    await run.run(async () => {
      try {
        await binding.apply(requestId, await doors.resume(requestId, followed(), signal))
      } catch (error) {
        unknown = (error as GenerationFailure).status === 404
        if (unknown) binding.clear(requestId)
        throw error
      }
    })
    if (unknown) run.dismiss() // it was never ordered, so there's nothing to tell
  }

  /** Orders a new job, and waits for its end. False when it was never accepted. */
  async function order({ extraNodeIds, unchanged, send }: JobOrder) {
    const { signal } = (current = new AbortController())
    const work = beginWork({ nodes: [node], unchanged, message: CHANGED, signal })
    const { isAccepted, ...request } = followed()
    let requestId = ''
    const onTask = (id: string, adopted: boolean) =>
      binding.bind((requestId = id), { adopted, extraNodeIds, signal })
    await run.run(async () => {
      const results = await send({ ...request, onTask }, work, signal)
      await binding.apply(requestId, results)
    }, isAccepted)
    return isAccepted()
  }

  /** Signed out, or the node is another by now: nobody has asked, so nobody is told. */
  const isExpected = ({ status }: GenerationFailure) => gone || status === 401 || status === 409
  const resumeQuietly = () =>
    void resume().catch(error => isExpected(error) || showNodeErrorNotice(error, doors.failed))
  void nextTick(resumeQuietly)
  watch(
    () => node.data.taskRequestId,
    task => task && !deleting.value && resumeQuietly(),
  )

  nodeEvent.on('copy', () => ({
    taskRequestId: undefined,
    taskOutputPath: undefined,
    taskExtraNodeIds: undefined,
  }))
  nodeEvent.on('delete', async () => {
    deleting.value = true
    try {
      current.abort()
      await until(run.generating).toBe(false)
      if (pending.value) throw failure('原任务尚未结束，请先继续取回或确认取消后再删除节点。', 409)
    } finally {
      deleting.value = false
    }
  })

  return {
    run,
    progress,
    pending,
    confirming,
    deleting,
    order,
    /** For the user who wants a result: true when an earlier job gives it, now or later. */
    async takeEarlier() {
      const wasPending = pending.value
      if (await resume()) return true
      if (wasPending && (pending.value || !outputs[kind])) throw failure(NOT_FOUND, 404)
      return wasPending
    },
    cancel: () => current.abort(),
  }
}

import { until } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import { failure, statusOf } from '#contracts/errors'
import { isFruitless } from '#contracts/generation/generation-rules'
import { canvasMediaPath } from '#creative-core/canvas-media'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import { nodeDisplayLabel } from '#renderer/canvas/core/node/node-label'
import { useCanvasWork, type CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type {
  FollowedRequest,
  GenerationClient,
  GenerationFailure,
  GenerationOutput,
} from '#renderer/generation'
import { holdPage, type Wait } from './hold-page.ts'
import { isOthersJob } from './job.ts'
import { forgetOthersJob, noteOthersJob, openJobOf } from './open-job.ts'
import { useStoryboardAttempt } from './storyboard-attempt.ts'
import { useConflictEnd } from './use-conflict-end.ts'
import { useGenerationProgress } from './use-generation-progress.ts'
import { useGenerationRun } from './use-generation-run.ts'
import { useJobRemoval } from './use-job-removal.ts'
import { useTaskBinding } from './use-task-binding.ts'

export type NodeJobOptions = {
  kind: 'image' | 'video'
  client: GenerationClient
  modelId: () => string
  /** Of the video that was ordered. */
  durationSeconds?: () => number | undefined
  /** The node seldom generates: it looks for a job only when it is bound to one. Others do whenever they are empty. */
  onlyBound?: boolean
  /** The results are on the canvas. */
  applied?: () => void
}

export type NodeJob = ReturnType<typeof useNodeJob>

export type JobOrder = {
  /** New nodes for all results but the first. */
  extraNodeIds?: string[]
  /** How many jobs, one after another. The first result is the node's own. */
  rounds?: number
  /** What must stay as it is until the order goes out. */
  unchanged: () => unknown
  /** Stops it until the node is bound; from then on only `cancel` does. */
  signal?: AbortSignal
  /** It has ended without the service ever taking it: its price may not hold any more. */
  refused?: () => void
  send: (request: FollowedRequest, work: CanvasWork, signal: AbortSignal) => Promise<GenerationOutput[]>
}

const CHANGED = '画布节点已变化，请重新操作'
const GONE = '未找到可取回的原任务，可以重新配置后生成。'
const NOT_FOUND = '暂未找到原任务，请稍后继续取回，或查看生成历史。'

/**
 * The job of a generating node. It outlives the page: the node's next body fetches its results, and none is ordered
 * while there's one to fetch.
 */
export function useNodeJob(
  context: NodeContext,
  { kind, client, modelId, durationSeconds, onlyBound, applied }: NodeJobOptions,
) {
  const { node, outputs } = context
  const doors = {
    image: { find: client.findImageTask, resume: client.resumeImage, failed: '图片取回失败' },
    video: { find: client.findVideoTask, resume: client.resumeVideo, failed: '视频取回失败' },
  }[kind]
  const beginWork = useCanvasWork()
  const binding = useTaskBinding(node, kind)
  const boundId = () => openJobOf(node)
  forgetOthersJob(node.data.taskRequestId)
  const folder = () => nodeAssetFolder(node.id)
  /** Where nobody can tell yet whether that has ended it, such as over a dead line, the node goes on asking. */
  async function cancel() {
    current.abort()
    await until(run.generating).toBe(false)
    if (run.outcome.value === 'pending' && !gone) resumeQuietly()
  }
  const run = useGenerationRun(context, {
    cancel,
    extraStatus: () => ({ requestId: boundId() }),
    ...useStoryboardAttempt(node, kind),
  })
  useConflictEnd(run)
  const pending = computed(() => Boolean(boundId()) || run.outcome.value === 'pending')
  const deleting = useJobRemoval(context, { run, pending, cancel })
  /** The main process is being asked for a job of this node. */
  const check = shallowRef<Promise<string>>()
  let asked = false
  let gone = false
  let current = new AbortController()
  onScopeDispose(() => {
    gone = true
    current.abort()
  })

  const followed = (): FollowedRequest => ({
    outputDirectory: folder(),
    onStatus(phase, percent, message, orderedAt) {
      run.hear({ type: 'told', phase, percent, message, orderedAt })
      if (isFruitless({ status: phase })) binding.drop(String(boundId()))
    },
    // a closed canvas leaves its jobs running; the user's own stop cancels them
    shouldCancel: () => !gone,
  })

  /** Goes on with the job that the node has already, and gives its id; none where there is none. */
  async function resume() {
    if (check.value) return check.value
    if (run.generating.value || (!pending.value && (onlyBound || asked || outputs[kind]))) return ''
    try {
      return await (check.value = findEarlier())
    } finally {
      check.value = undefined
    }
  }

  async function findEarlier() {
    const work = beginWork({ nodes: [node], unchanged: () => [boundId(), outputs[kind]], message: CHANGED })
    const requestId = boundId() ?? (await work.step(doors.find(folder(), work.signal)))
    asked = true
    if (requestId) void fetchResults(requestId)
    else if (pending.value) throw failure(NOT_FOUND, 404)
    return requestId
  }

  const isUnknown = (error: unknown) => statusOf(error) === 404

  async function fetchResults(requestId: string) {
    const { signal } = (current = new AbortController())
    binding.recover(requestId)
    async function take(id: string) {
      await binding.apply(id, await doors.resume(id, followed(), signal))
      applied?.()
    }
    async function takeAny() {
      run.hear({ type: 'told', phase: 'confirming' })
      try {
        await take(requestId)
      } catch (error) {
        if (isOthersJob(error as GenerationFailure)) noteOthersJob(requestId)
        if (!isUnknown(error)) throw error
        // the main process notes every job before it goes out: this one never did. The folder may have another
        const other = await doors.find(folder(), signal)
        if (other === requestId || boundId() !== requestId) throw error
        if (!other) {
          binding.drop(requestId)
          throw onlyBound ? failure(GONE, 410) : error
        }
        await binding.bind(other, { adopted: true })
        await take(other)
      }
    }
    // the node shows what went wrong; of a job that was never ordered there's nothing to tell
    await run.run(takeAny).catch(error => isUnknown(error) && !pending.value && run.dismiss())
  }

  /** Orders a new job, and gives its id once the node is bound to it. What becomes of it then, the node shows. */
  function order({ extraNodeIds, rounds = 1, unchanged, send, refused, signal: caller }: JobOrder) {
    if (run.generating.value) throw failure('节点正在生成，请等待完成', 409)
    caller?.throwIfAborted()
    const own = (current = new AbortController())
    const { signal } = own
    const stop = () => own.abort()
    caller?.addEventListener('abort', stop)
    const work = beginWork({ nodes: [node], unchanged, message: CHANGED, signal })
    const bound = Promise.withResolvers<string>()
    const handedOver = Promise.withResolvers<void>()
    const outputPath = rounds > 1 ? canvasMediaPath(outputs, kind) : undefined
    /** The further jobs, which only this page will order. */
    const rest = shallowRef<Wait>()
    let round = 0
    let requestId = ''

    async function onTask(id: string, adopted: boolean) {
      // the main process has answered, and goes on with it alone
      if (adopted || id === requestId) {
        const name = nodeDisplayLabel(node)
        const numbers = [...new Set([round + 1, rounds])].join('–')
        if (round < rounds) rest.value = { node: `${name} · ${numbers}`, source: name }
        else handedOver.resolve()
      }
      await binding.bind((requestId = id), { adopted, extraNodeIds, outputPath, signal })
      caller?.removeEventListener('abort', stop)
      bound.resolve(id)
    }
    async function generate() {
      while (round++ < rounds) {
        rest.value = undefined
        const results = await send({ ...followed(), onTask }, work, signal)
        await binding.apply(requestId, results)
      }
      applied?.()
    }
    run.run(generate, { isNew: true }).catch(error => {
      if (requestId && run.job.value.free) refused?.()
      bound.reject(error)
      handedOver.resolve()
    })
    void holdPage(handedOver.promise, () => rest.value)
    return bound.promise
  }

  /** Signed out, or the node is another by now: nobody has asked, so nobody is told. */
  const isExpected = ({ status }: GenerationFailure) => status === 401 || status === 409
  const resumeQuietly = () => void resume().catch(error => isExpected(error) || run.tell(error, doors.failed))
  if (!onlyBound || boundId()) void nextTick(resumeQuietly)
  watch(
    () => node.data.taskRequestId,
    task => task && !deleting.value && resumeQuietly(),
  )

  return {
    run,
    progress: useGenerationProgress({ run, kind, modelId, durationSeconds }),
    pending,
    /** It isn't known yet whether there is an earlier job. */
    confirming: computed(() => check.value !== undefined),
    deleting,
    order,
    /** For whoever wants a result: what an earlier job makes of the wish; nothing where a new one is needed. */
    async takeEarlier() {
      const wasPending = pending.value
      const requestId = await resume()
      if (requestId) return { status: 'recovering', requestId } as const
      if (!wasPending) return
      if (pending.value || !outputs[kind]) throw failure(NOT_FOUND, 404)
      return { status: 'ready' } as const
    },
    cancel,
    tell: run.tell,
  }
}

import { computed, nextTick, onMounted, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { GenerationQuote } from '#contracts/generation/generation-records'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { isActiveNode } from '#renderer/canvas/core/graph/document-views'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useCanvasService } from '#renderer/canvas/core/services/use-canvas-service'
import { useOutputHistory } from '#renderer/canvas/node-kit/generation/history/use-output-history'
import { answerWithPrice } from '#renderer/canvas/node-kit/generation/job/answer-with-price'
import {
  totalPoints,
  useHeldQuote,
  type ShownQuote,
} from '#renderer/canvas/node-kit/generation/job/held-quote'
import { holdPage } from '#renderer/canvas/node-kit/generation/job/hold-page'
import { useNodeJob } from '#renderer/canvas/node-kit/generation/job/use-node-job'
import { useGeneratingNode } from '#renderer/canvas/node-kit/generation/use-generating-node'
import type { ReferenceType } from '#renderer/canvas/node-kit/intake/import-files'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { useGenerationClient } from '#renderer/generation'
import { createBatchCopies, takeBatchStart } from './batch-copies.ts'
import { cancelBatch } from './cancel-batch.ts'
import { useSegmentRemake } from './remake/use-segment-remake.ts'
import { NO_FITTING_MODE } from './settings/setup-notices.ts'
import { useVideoSettings } from './settings/use-video-settings.ts'
import { referenceKindsOfModel } from './settings/video-modes.ts'
import { videoOrder } from './settings/video-order.ts'
import { videoCountOf, videoGenerationData } from './settings/video-settings.ts'

export type VideoGeneration = ReturnType<typeof useVideoGeneration>

/**
 * A start by an agent has a signal. `expectedPoints` is the price of all its videos together; `batchId` is that of the press
 * to which it belongs.
 */
export type VideoStart = { signal?: AbortSignal; expectedPoints?: number; batchId?: string }

/** Makes videos for a node, at the price that the user has seen. While a tool is `working` on its video, it waits. */
export function useVideoGeneration(context: NodeContext, working: () => boolean) {
  const { node, nodeEvent } = context
  const generating = useGeneratingNode(context, 'video')
  const { references, media: video, show, uploading } = generating
  const data = videoGenerationData(node.data)
  const graph = useCanvasGraph()
  const batch = useCanvasService('batchCanvasHistory')
  const client = useGenerationClient()
  const beginWork = useCanvasWork()
  const settings = useVideoSettings(context, data, references, client)

  // a node is made as a remake, and stays one
  const remake =
    data.segmentRemakeDraft && useSegmentRemake({ context, data, references, settings, client, show })
  const job =
    remake?.job ??
    useNodeJob(context, {
      kind: 'video',
      client,
      modelId: () => settings.model.value?.modelId ?? '',
      durationSeconds: () => (data.duration! > 0 ? data.duration : undefined),
    })
  const { run, progress, pending, confirming, deleting } = job
  const busy = computed(() => run.generating.value || deleting.value || uploading.value)
  const count = computed(() => (remake ? 1 : videoCountOf(data)))

  const order = () => videoOrder(settings.setup.value!, settings.prompt.value)
  const quotes = useHeldQuote({
    key: () => (remake ? '' : settings.priceKey()),
    wanted: () => isActiveNode(graph, node) && settings.ready.value,
    estimate: (signal, freshQuote) => client.estimateVideo({ ...order(), freshQuote }, signal),
  })

  /** Answers once the price is confirmed and the node is bound to its job; an earlier job is fetched instead. */
  async function startVideoGeneration({ signal, expectedPoints, batchId }: VideoStart = {}) {
    signal?.throwIfAborted()
    assertFree()
    if ('generate' in job) return job.generate({ signal, expectedPoints })
    const earlier = await job.takeEarlier()
    if (earlier) return { status: earlier.status }
    await prepareOrder(signal)

    const videos = count.value
    const each = expectedPoints && totalPoints(expectedPoints / videos)
    // a storyboard knows only this node, so all its videos are made here
    const copies = data.storyboardBinding ? 0 : videos - 1
    data.batchId = copies ? crypto.randomUUID() : batchId
    const request = { ...order(), referenceHistory: references.history() }
    const shown = quotes.held.value?.points
    let expectedQuote: GenerationQuote | undefined
    const bound = job.order({
      signal,
      rounds: videos - copies,
      unchanged: () => expectedQuote || [settings.priceKey(), settings.prompt.value],
      refused: quotes.renew,
      async send(followed, work, jobSignal) {
        expectedQuote ??= await work.step(quotes.confirm(jobSignal, each))
        return client.generateVideo({ ...request, ...followed, expectedQuote }, jobSignal)
      },
    })
    if (copies) data.videoCount = 1
    const made = copies ? batch(() => createBatchCopies(graph, node, copies, each ?? shown)) : undefined
    const [batchNodeIds] = await Promise.all([made, bound])
    return { status: 'generating', ...(batchNodeIds && { batchNodeIds }) }
  }

  /** While no price shows, a press only tells it; a remake asks by itself. */
  async function press() {
    if (remake || job.pending.value || quotes.held.value) return startVideoGeneration()
    await prepareOrder()
    await answerWithPrice(quotes.price(beginWork().signal), count.value)
  }

  function assertFree() {
    if (deleting.value) throw failure('节点正在删除', 409)
    if (run.generating.value) throw failure('视频正在生成，请等待完成', 409)
    if (uploading.value) throw failure('视频正在替换，请等待完成', 409)
  }

  async function prepareOrder(signal?: AbortSignal) {
    assertFree()
    await beginWork({ nodes: [node], signal }).step(references.preparePrompt())
    assertFree()
    if (!settings.model.value) throw failure('请先选择视频模型')
    if (!settings.prompt.value && !settings.promptOptional.value)
      throw failure('请输入生成提示词，或为当前模型添加图片参考')
    if (!settings.hasAllContent()) throw failure('引用节点暂无内容，请先补充引用内容')
    const { ratio, frames } = settings.notices.value!
    if (!settings.ready.value) throw failure(ratio || frames || NO_FITTING_MODE)
  }

  /** Loads the present list of models, and waits until the settings have been fitted to it. */
  async function prepare(signal?: AbortSignal) {
    await settings.loadFresh()
    await references.readAll().catch(() => {}) // without it there is no price
    await nextTick()
    signal?.throwIfAborted()
  }

  const tell = (error: unknown) => job.tell(error, remake ? '片段重拍失败' : '视频生成失败')
  const batchStart = takeBatchStart(data)
  if (batchStart)
    onMounted(() => {
      const { batchId } = data
      const own = new AbortController()
      watch(
        () => data.batchId,
        () => own.abort(),
        { flush: 'sync' },
      )
      const { signal } = own
      const start = () => startVideoGeneration({ signal, expectedPoints: batchStart.points, batchId })
      holdPage(prepare(signal).then(start)).catch(tell)
    })

  let asking = false
  /** For the user: all that was ordered with it. */
  async function cancel() {
    if (!data.batchId) return job.cancel()
    if (asking) return
    asking = true
    const decided = cancelBatch(graph, data.batchId, beginWork().signal).finally(() => (asking = false))
    await decided.then(ended => ended()).catch(tell)
  }

  nodeEvent.on('save', reason => {
    if (reason === 'reload' && (busy.value || working())) throw failure('视频处理中，请完成后再刷新节点', 409)
  })
  nodeEvent.on('leave', () => {
    if (uploading.value) throw failure('视频上传中，请稍后删除节点', 409)
  })

  const shownQuote: ShownQuote = remake?.quotes ?? quotes
  return {
    ...generating,
    ...{ run, progress, pending, confirming, deleting, cancel },
    data,
    settings,
    remake,
    video,
    busy,
    count,
    quotes: shownQuote,
    /** The price of the settings as they are; nothing where there is none. */
    price: (signal: AbortSignal) => (remake ? remake.refresh() : quotes.price(signal).catch(() => null)),
    /** Nothing may change under a job, or under one that is yet to be fetched. */
    locked: computed(() => busy.value || pending.value || confirming.value || Boolean(remake?.locked.value)),
    ready: remake?.ready ?? settings.ready,
    notice: computed(() =>
      remake
        ? remake.notice.value
        : (Object.values(settings.notices.value ?? {}).find(Boolean) ?? quotes.error.value),
    ),
    history: useOutputHistory(context, {
      mediaType: 'video',
      current: () => video.value,
      disabled: () => busy.value || working(),
      select: show,
    }),
    /** Asks for files of these kinds, or of any that the model takes. */
    addReferences(
      kinds: readonly string[] = settings.model.value ? referenceKindsOfModel(settings.model.value) : [],
    ) {
      generating.addReferences(kinds.map(kind => kind.toUpperCase() as ReferenceType))
    },
    replace: () => generating.replace(() => busy.value),
    prepare,
    startVideoGeneration,
    /** For the user, who is told when it fails. */
    send: () => press().catch(tell),
  }
}

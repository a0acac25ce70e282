import { until } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import type { GenerationStatus } from '#contracts/generation-records'
import { useGenerationProgress } from '#renderer/canvas/generation/use-generation-progress'
import { useGenerationRun } from '#renderer/canvas/generation/use-generation-run'
import { useNodeReferences } from '#renderer/canvas/generation/use-node-references'
import { useTaskBinding } from '#renderer/canvas/generation/use-task-binding'
import { selectOnly, useCanvasGraph } from '#renderer/canvas/graph/canvas-graph'
import { classifyMediaFile } from '#renderer/canvas/media/media-kinds'
import { pickFiles } from '#renderer/canvas/media/pick-files'
import { beginUploadProgress } from '#renderer/canvas/media/upload-entries'
import { useNodeUpload } from '#renderer/canvas/media/use-node-upload'
import { useCanvasWork } from '#renderer/canvas/node-kit/canvas-work'
import { showErrorToast } from '#renderer/canvas/node-kit/error-toast'
import { useHeldQuote } from '#renderer/canvas/node-kit/held-quote'
import { nodeAssetFolder } from '#renderer/canvas/node-kit/node-asset-paths'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { MediaValue } from '#renderer/canvas/ports/typed-values'
import { useGenerationClient, type GenerationFailure } from '#renderer/shell'
import { imageOrder, resultSlots } from './image-order.ts'
import { imageGenerationData } from './image-settings.ts'
import { useImageSettings } from './use-image-settings.ts'

const CHANGED = '画布节点已变化，请重新操作'
const NOT_FOUND = '暂未找到原任务，请稍后继续取回，或查看生成历史。'

export type ImageGeneration = ReturnType<typeof useImageGeneration>

/**
 * Makes pictures for a node. A job that the node already has is always fetched before another is ordered; what is
 * ordered costs what the user has seen.
 */
export function useImageGeneration(context: NodeContext) {
  const { node, outputs, nodeEvent } = context
  const isNew = node.data.promptModel === undefined
  imageGenerationData(node.data)
  const data = () => imageGenerationData(node.data)
  const client = useGenerationClient()
  const graph = useCanvasGraph()
  const beginWork = useCanvasWork()
  const references = useNodeReferences(context)
  const settings = useImageSettings(node, data, references, client)
  const quotes = useHeldQuote({
    key: settings.priceKey,
    wanted: () => node.selected && settings.ready.value,
    estimate: signal => client.estimateImage(imageOrder(settings.wish.value!), signal),
  })
  const binding = useTaskBinding(node, 'image')
  const show = (media: MediaValue) => (outputs.image = { dataType: 'IMAGE', value: media })
  const { entry, uploading } = useNodeUpload(node, show)
  const run = useGenerationRun(() => data().taskRequestId)
  const { progress, stage } = useGenerationProgress({
    run,
    kind: 'image',
    modelId: () => settings.model.value?.modelId ?? '',
  })

  const image = computed(() => outputs.image?.value as MediaValue | undefined)
  const pending = computed(() => Boolean(data().taskRequestId) || run.outcome.value === 'pending')
  const confirming = ref(false)
  const deleting = ref(false)
  const busy = computed(() => run.generating.value || deleting.value || uploading.value)
  /** The caret belongs into the prompt: in a new node, there's nothing else to do. */
  const writing = ref(isNew)
  /** New nodes with the other results of the last order, until the user turns elsewhere. */
  const others = shallowRef<string[]>([])
  watch(
    () => node.selected,
    selected => {
      if (selected) return
      writing.value = false
      others.value = []
    },
  )
  let gone = false
  let job = new AbortController()
  onScopeDispose(() => {
    gone = true
    job.abort()
  })

  function followed() {
    let accepted = false
    return {
      outputDirectory: nodeAssetFolder(node.id),
      onStatus(phase: GenerationStatus, percent: number | null, message: string) {
        Object.assign(stage, { phase, message, percent: percent ?? stage.percent })
        const ended = phase === 'failed' || phase === 'cancelled' || phase === 'expired'
        if (ended) binding.clear(data().taskRequestId ?? '')
        else accepted = true
      },
      // a closed canvas leaves its jobs running; the user's own stop cancels them
      shouldCancel: () => !gone,
      isAccepted: () => accepted,
    }
  }

  /** Fetches the job that this node has already; false when there is none. */
  async function resume() {
    if (run.generating.value || confirming.value || (!pending.value && (looked || image.value))) return false
    const work = beginWork({
      nodes: [node],
      unchanged: () => [data().taskRequestId, outputs.image],
      message: CHANGED,
    })
    confirming.value = true
    try {
      const found = await work.step(client.findImageTask(nodeAssetFolder(node.id), work.signal))
      looked = true
      const requestId = found || data().taskRequestId
      if (!requestId) {
        if (run.outcome.value === 'pending') throw failure(NOT_FOUND, 404)
        return false
      }
      binding.recover(requestId)
      void fetchResults(requestId)
      return true
    } finally {
      confirming.value = false
    }
  }
  /** Whether the main process has been asked for a job of this node. */
  let looked = false

  async function fetchResults(requestId: string) {
    const { signal } = (job = new AbortController())
    let unknown = false
    await run.run(async () => {
      try {
        await binding.apply(requestId, await client.resumeImage(requestId, followed(), signal))
      } catch (error) {
        unknown = (error as GenerationFailure).status === 404
        if (unknown) binding.clear(requestId)
        throw error
      }
    })
    if (unknown) run.dismiss() // it was never ordered, so there's nothing to tell
  }

  const resumeQuietly = () =>
    void resume().catch(error => gone || error.status === 409 || showErrorToast(error, '图片取回失败'))
  void nextTick(resumeQuietly)
  watch(
    () => data().taskRequestId,
    task => task && !run.generating.value && !deleting.value && resumeQuietly(),
  )

  async function generate() {
    if (deleting.value) throw failure('节点正在删除', 409)
    if (run.generating.value) throw failure('图片正在生成，请等待完成', 409)
    if (uploading.value) throw failure('图片正在替换，请等待完成', 409)
    const wasPending = pending.value
    if (await resume()) return
    if (wasPending) {
      if (pending.value || !image.value) throw failure(NOT_FOUND, 404)
      return
    }
    if (!settings.model.value) throw failure('请先选择图片模型')
    if (settings.issue.value) throw failure(settings.issue.value)
    references.preparePrompt()
    if (references.references.value.some(({ value }) => value === undefined))
      throw failure('引用节点暂无内容，请先补充引用内容')
    const order = imageOrder(settings.wish.value!)
    if (!order.prompt && !order.layerDecomposition) throw failure('请输入生成提示词')

    others.value = []
    const extraNodeIds = Array.from({ length: resultSlots(data()) - 1 }, () => crypto.randomUUID() as string)
    const { signal } = (job = new AbortController())
    const ordered = () => [settings.priceKey(), data().prompt]
    const work = beginWork({ nodes: [node], unchanged: ordered, message: CHANGED, signal })
    let requestId = ''
    const follow = followed()
    const request = {
      ...order,
      ...follow,
      outputDirectories: [node.id, ...extraNodeIds].map(nodeAssetFolder),
      referenceHistory: references.history(),
      onTask: (id: string, adopted: boolean) =>
        binding.bind((requestId = id), { adopted, extraNodeIds, signal }),
    }
    await run.run(async () => {
      const expectedQuote = await work.step(quotes.confirm(signal))
      const results = await client.generateImage({ ...request, expectedQuote }, signal)
      await binding.apply(requestId, results)
      others.value = extraNodeIds.filter(graph.findNode)
    }, follow.isAccepted)
    if (!follow.isAccepted()) quotes.renew()
  }

  async function replace() {
    const [file] = await pickFiles({ accept: 'image/*', multiple: false })
    if (!file || busy.value) return
    const { kind, mimeType } = classifyMediaFile(file)
    if (kind !== 'image') throw failure('请选择图片文件')
    if (!file.size) throw failure('图片为空或超过当前工作区允许的大小')
    beginUploadProgress(node.id, file, mimeType)
  }

  const refer = (source: string) => data().autoLink !== false && references.mention(source)
  graph.onConnect(({ source, target }) => target === node.id && void nextTick(() => refer(source)))
  if (isNew) void nextTick(() => references.references.value.forEach(({ source }) => refer(source)))

  nodeEvent.on('copy', () => ({
    taskRequestId: undefined,
    taskOutputPath: undefined,
    taskExtraNodeIds: undefined,
  }))
  nodeEvent.on('save', reason => {
    if (reason === 'reload' && busy.value) throw failure('图片处理中，请完成后再刷新节点', 409)
  })
  nodeEvent.on('delete', async () => {
    if (uploading.value) throw failure('图片处理中，请稍后删除节点', 409)
    deleting.value = true
    try {
      job.abort()
      await until(run.generating).toBe(false)
      if (pending.value) throw failure('原任务尚未结束，请先继续取回或确认取消后再删除节点。', 409)
    } finally {
      deleting.value = false
    }
  })
  return {
    data,
    references,
    settings,
    quotes,
    run,
    progress,
    image,
    pending,
    confirming,
    busy,
    entry,
    writing,
    others,
    showResults: () =>
      graph.fitView({ nodes: [node.id, ...others.value], padding: 0.15, maxZoom: 1, duration: 300 }),
    /** Opens the prompt for writing. */
    async write() {
      selectOnly(graph, [node])
      writing.value = false
      await nextTick()
      writing.value = true
    },
    /** Asks for files that the picture is to be made from. */
    addReferences() {
      selectOnly(graph, [node])
      window.dispatchEvent(new CustomEvent('quor-canvas-add-reference', { detail: { nodeId: node.id } }))
    },
    replace: () => replace().catch(error => showErrorToast(error, '图片替换失败')),
    generate: () => generate().catch(error => gone || showErrorToast(error, '图片生成失败')),
    cancel: () => job.abort(),
    show,
  }
}

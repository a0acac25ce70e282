import { computed, nextTick, ref, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { useNodeJob } from '#renderer/canvas/node-kit/generation/use-node-job'
import { useNodeReferences } from '#renderer/canvas/node-kit/generation/use-node-references'
import { useReferencePick } from '#renderer/canvas/node-kit/generation/use-reference-pick'
import { selectOnly, useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { classifyMediaFile } from '#renderer/canvas/node-kit/media/media-kinds'
import { pickFiles } from '#renderer/canvas/node-kit/media/pick-files'
import { beginUploadProgress } from '#renderer/canvas/node-kit/media/upload-entries'
import { useNodeUpload } from '#renderer/canvas/node-kit/media/use-node-upload'
import { useHeldQuote } from '#renderer/canvas/node-kit/generation/held-quote'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import { showNodes } from '#renderer/canvas/editing/placing/show-nodes'
import { encodeReferenceKey } from '#renderer/canvas/core/ports/reference-keys'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { showNodeErrorNotice } from '#renderer/kit'
import { useGenerationClient } from '#renderer/shell'
import { imageOrder, resultSlots } from './image-order.ts'
import { imageGenerationData } from './image-settings.ts'
import { useImageSettings } from './use-image-settings.ts'

export type ImageGeneration = ReturnType<typeof useImageGeneration>

/** Makes pictures for a node, at the price that the user has seen. */
export function useImageGeneration(context: NodeContext) {
  const { node, outputs, nodeEvent } = context
  const isNew = node.data.promptModel === undefined
  const data = () => imageGenerationData(node.data)
  data()
  const client = useGenerationClient()
  const graph = useCanvasGraph()
  const references = useNodeReferences(context)
  const settings = useImageSettings(node, data, references, client)
  const quotes = useHeldQuote({
    key: settings.priceKey,
    wanted: () => node.selected && settings.ready.value,
    estimate: signal => client.estimateImage(imageOrder(settings.wish.value!), signal),
  })
  const modelId = () => settings.model.value?.modelId ?? ''
  const job = useNodeJob(context, { kind: 'image', client, modelId })

  const image = computed(() => outputs.image?.value as MediaValue | undefined)
  const show = (media: MediaValue) => (outputs.image = { dataType: 'IMAGE', value: media })
  const { entry, uploading } = useNodeUpload(node, show)
  const busy = computed(() => job.run.generating.value || job.deleting.value || uploading.value)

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

  async function generate() {
    if (busy.value) throw failure('图片处理中，请稍后重试', 409)
    if (await job.takeEarlier()) return
    const order = prepareOrder()
    const extraNodeIds = Array.from({ length: resultSlots(data()) - 1 }, () => crypto.randomUUID() as string)
    const referenceHistory = references.history()
    others.value = []
    await job.order({
      refused: quotes.renew,
      extraNodeIds,
      unchanged: () => [settings.priceKey(), data().prompt],
      async send(request, work, signal) {
        const expectedQuote = await work.step(quotes.confirm(signal))
        const outputDirectories = [node.id, ...extraNodeIds].map(nodeAssetFolder)
        const details = { outputDirectories, referenceHistory, expectedQuote }
        return client.generateImage({ ...order, ...request, ...details }, signal)
      },
    })
  }

  function prepareOrder() {
    if (!settings.model.value) throw failure('请先选择图片模型')
    if (settings.issue.value) throw failure(settings.issue.value)
    references.preparePrompt()
    if (references.references.value.some(({ value }) => value === undefined))
      throw failure('引用节点暂无内容，请先补充引用内容')
    const order = imageOrder(settings.wish.value!)
    if (!order.prompt && !order.layerDecomposition) throw failure('请输入生成提示词')
    return order
  }

  async function replace() {
    const [file] = await pickFiles({ accept: 'image/*', multiple: false })
    if (!file || busy.value) return
    const { kind, mimeType } = classifyMediaFile(file)
    if (kind !== 'image') throw failure('请选择图片文件')
    if (!file.size) throw failure('图片为空或超过当前工作区允许的大小')
    beginUploadProgress(node.id, file, mimeType)
  }

  /** What was connected by hand. The prompt speaks of it once all is settled: it may do so by then. */
  const connected = shallowRef(isNew ? references.references.value.map(encodeReferenceKey) : [])
  nodeEvent.on('connect', ({ source, sourceHandle }) => {
    connected.value = [...connected.value, encodeReferenceKey({ source, sourceHandle: sourceHandle! })]
  })
  watch(connected, refer, { immediate: true, flush: 'post' })
  function refer(keys: string[]) {
    if (!keys.length) return
    connected.value = []
    if (data().autoLink !== false) keys.forEach(references.mention)
  }
  /** For the prompt's own menu, which puts the tag where the caret is. */
  function connectFromPrompt(key: string) {
    const reference = references.connect(key)
    connected.value = connected.value.filter(other => other !== key)
    return reference
  }

  nodeEvent.on('save', reason => {
    if (reason === 'reload' && busy.value) throw failure('图片处理中，请完成后再刷新节点', 409)
  })
  nodeEvent.on('delete', () => {
    if (uploading.value) throw failure('图片处理中，请稍后删除节点', 409)
  })

  return {
    ...job,
    picking: useReferencePick(node, references),
    data,
    references,
    connectFromPrompt,
    settings,
    quotes,
    image,
    busy,
    entry,
    writing,
    others,
    show,
    showNode: () => showNodes(graph, [node.id]),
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
    replace: () => replace().catch(error => showNodeErrorNotice(error, '图片替换失败')),
    generate: () => generate().catch(error => job.tell(error, '图片生成失败')),
  }
}

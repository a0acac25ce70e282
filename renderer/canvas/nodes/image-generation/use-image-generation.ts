/*
 * Joins a node's settings, references, picture tools, held price and job into one object that
 * checks, builds and sends orders for pictures. `region` is the state they share: while inpaint
 * marks are open it holds them, and the settings, the order, the price and the checks all turn to
 * the redraw. A generation first takes up an earlier job, then checks the node, builds the order
 * and confirms the price just before sending. The node's state is checked again after waits, since
 * the user can go on working meanwhile.
 */
import { computed, shallowRef, watch } from 'vue'
import { failure } from '#contracts/errors'
import { promptModelFromText } from '#creative-core/prompt-model'
import { useCanvasGraph } from '#renderer/canvas/core/graph/canvas-graph'
import { isActiveNode } from '#renderer/canvas/core/graph/document-views'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import { assertPromptReferencesConnected } from '#renderer/canvas/core/ports/prompt-references'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useOutputHistory } from '#renderer/canvas/node-kit/generation/history/use-output-history'
import { answerWithPrice } from '#renderer/canvas/node-kit/generation/job/answer-with-price'
import { useHeldQuote } from '#renderer/canvas/node-kit/generation/job/held-quote'
import { useNodeJob } from '#renderer/canvas/node-kit/generation/job/use-node-job'
import { useGeneratingNode } from '#renderer/canvas/node-kit/generation/use-generating-node'
import type { NodeContext } from '#renderer/canvas/node-kit/node-context'
import type { Marks } from '#renderer/canvas/tools/image-tools/marks/marks'
import { regionRequest } from '#renderer/canvas/tools/image-tools/marks/region-request'
import type { RegionConfig } from '#renderer/canvas/tools/image-tools/picture'
import { usePictureTools, type PictureTools } from '#renderer/canvas/tools/image-tools/use-picture-tools'
import { useGenerationClient } from '#renderer/generation'
import { imageOrder, resultSlots } from './image-order.ts'
import { imageGenerationData } from './image-settings.ts'
import { useImageSettings } from './use-image-settings.ts'

export type ImageGeneration = ReturnType<typeof useImageGeneration>

/** Makes pictures for a node, at the price that the user has seen. */
export function useImageGeneration(context: NodeContext) {
  const { node, nodeEvent } = context
  const graph = useCanvasGraph()
  const generating = useGeneratingNode(context, 'image')
  const { references, media: image, show, uploading } = generating
  const data = () => imageGenerationData(node.data)
  data()
  const client = useGenerationClient()
  /** What the user has drawn, while a region of the picture is to be redrawn. */
  const region = shallowRef<Marks>()
  // Tells the settings of a redraw only when there are both marks and a picture; otherwise they
  // describe an ordinary generation.
  const settings = useImageSettings(node, data, references, client, () => {
    const media = region.value && image.value
    return media && { media, size: region.value!.size }
  })
  const job = useNodeJob(context, {
    kind: 'image',
    client,
    modelId: () => settings.model.value?.modelId ?? '',
    // `picture` is declared further down, so it may be touched only inside a function that runs
    // later; reading it here directly would throw.
    applied: () => picture.dismiss(),
  })
  const busy = computed(() => job.run.generating.value || job.deleting.value || uploading.value)

  const picture: PictureTools = usePictureTools(context, {
    client,
    image: () => image.value,
    busy: () => busy.value,
    regionEdit: () => settings.model.value?.regionEdit,
    inpaintAllowed: () => Boolean(settings.model.value?.regionEdit),
    prepareErase,
  })
  // The sync flush makes `region` follow the tool at once. With a later one, code that runs right
  // after a tool opens or closes would still order in the former mode. Marks of another mode count
  // as no region.
  watch(
    () => picture.tool.value?.marks,
    marks => (region.value = marks?.mode === 'inpaint' ? marks : undefined),
    { flush: 'sync' },
  )

  async function prepareErase({ prompt, size, ratio, ...model }: RegionConfig) {
    await settings.loadFresh()
    await settings.choose(model)
    if (!settings.model.value?.regionEdit) throw failure('图片编辑器尚未就绪，请确认原图已加载', 409)
    // Has to follow `choose`: a change of the stored model clears the output chosen for a redraw,
    // so a size set earlier would be lost.
    settings.prepareRedraw({ size, ratio })
    Object.assign(data(), { inpaintPrompt: prompt, inpaintPromptModel: promptModelFromText(prompt) })
  }

  // Needs a chosen model, as `wish` is undefined without one. `generate` makes sure of it through
  // `prepareOrder`, and the quote through `settings.ready`.
  async function buildOrder() {
    const order = imageOrder(settings.wish.value!)
    if (!region.value) return order
    const { regionEdit } = settings.model.value!
    const repainted = await regionRequest(image.value!, region.value, regionEdit, order.size!)
    // `opaque` would fill what isn't painted, which may be clear
    const background = order.background === 'transparent' ? order.background : undefined
    // The region's fields come last and win over those of the plain order.
    return { ...order, background, ...repainted }
  }
  const quotes = useHeldQuote({
    key: settings.priceKey,
    // `undefined !== false` holds, so a node without an open region is priced as usual, while an
    // open region without marks gives `false` and waits for the first stroke.
    wanted: () => isActiveNode(graph, node) && settings.ready.value && region.value?.hasMarks.value !== false,
    estimate: async signal => client.estimateImage(await buildOrder(), signal),
  })

  const beginWork = useCanvasWork()
  /** Answers once the price is confirmed and the node is bound to its job; an earlier job is fetched instead. */
  async function generate({
    signal,
    expectedPoints,
  }: { signal?: AbortSignal; expectedPoints?: number } = {}) {
    assertFree()
    // Comes before the checks of model and prompt, so a job that was already ordered can be
    // fetched even if the settings no longer allow a new one.
    const earlier = await job.takeEarlier()
    if (earlier) return { status: earlier.status }
    await prepareOrder(signal)
    // The prompt stands beside the price key, so that a changed text counts as a change too, and
    // not only what the key covers.
    const unchanged = () => [settings.priceKey(), settings.wish.value?.prompt]
    const order = await beginWork({
      nodes: [node],
      unchanged,
      message: '画布节点已变化，请重新操作',
      signal,
    }).step(buildOrder())
    // Building the order takes time, in which a tool may have been opened or an upload begun.
    assertFree()
    // The first result belongs to this node, so one id fewer is needed: 4 slots give 3 new ids,
    // and below 4 output folders with this node's own in front.
    const extraNodeIds = Array.from(
      { length: resultSlots(settings.current.value) - 1 },
      () => crypto.randomUUID() as string,
    )
    const ownPicture = { index: 1, name: node.data.label ?? '', kind: 'IMAGE' as const }
    // A redraw sends no references, so its history names only the node's own picture.
    const referenceHistory = region.value ? [ownPicture] : references.history()
    await job.order({
      signal,
      extraNodeIds,
      unchanged,
      refused: quotes.renew,
      async send(request, work, jobSignal) {
        // Confirmed inside the job, directly before the request, so that the order carries the
        // quote it was confirmed with. If this fails, nothing is sent.
        const expectedQuote = await work.step(quotes.confirm(jobSignal, expectedPoints))
        const outputDirectories = [node.id, ...extraNodeIds].map(nodeAssetFolder)
        const details = { outputDirectories, referenceHistory, expectedQuote }
        return client.generateImage({ ...order, ...request, ...details }, jobSignal)
      },
    })
    return { status: 'generating' }
  }

  /** While no price shows, a press only tells it. */
  async function press() {
    // A pending job goes straight to `generate` even without a price, since it is only fetched.
    if (job.pending.value || quotes.held.value) return generate()
    await prepareOrder()
    await answerWithPrice(quotes.price(beginWork().signal))
  }

  const showsStage = () => ['image:lighting', 'image:angle'].includes(picture.tool.value?.id ?? '')

  // The first refusal that applies is the one told, so the order of the list is its priority: a
  // node that is both being deleted and generating reports the deletion.
  function assertFree() {
    const { id = '', marks } = picture.tool.value ?? {}
    const refusals = [
      [job.deleting.value, '节点正在删除'],
      [job.run.generating.value, '图片正在生成，请等待完成'],
      [uploading.value, '图片正在替换，请等待完成'],
      [showsStage(), '请先退出打光或多角度，再开始生成'],
      [id.startsWith('image:preview'), '请先关闭全景图，再开始生成'],
      [marks?.mode === 'mark', '请先完成图片标记'],
      [picture.working.value, '图片处理中，请稍后重试'],
    ] as const
    const refusal = refusals.find(([applies]) => applies)
    if (refusal) throw failure(refusal[1], 409)
  }

  async function prepareOrder(signal?: AbortSignal) {
    assertFree()
    // A redraw has its own prompt and takes no references, so the node's ordinary prompt is left
    // alone.
    if (!region.value) await beginWork({ nodes: [node], signal }).step(references.preparePrompt())
    assertFree()
    if (!settings.model.value) throw failure('请先选择图片模型')
    if (settings.issue.value) throw failure(settings.issue.value)
    // Returns early, because the checks below concern the ordinary prompt and the connected
    // references.
    if (region.value) return checkRedraw()
    const { prompt, layerDecomposition } = imageOrder(settings.wish.value!)
    // Splitting a picture into layers is the one order here that may go without a prompt.
    if (!prompt && !layerDecomposition) throw failure('请输入生成提示词')
    // Only `undefined` counts as missing content; an empty text passes.
    if (references.references.value.some(({ value }) => value === undefined))
      throw failure('引用节点暂无内容，请先补充引用内容')
  }

  function checkRedraw() {
    const { inpaintPrompt, inpaintPromptModel } = data()
    if (!settings.model.value!.regionEdit) throw failure('当前模型不支持局部重绘')
    // The list of connections is empty because a redraw sends none. Where no prompt model is
    // stored, one is made from the text.
    assertPromptReferencesConnected(
      inpaintPromptModel.length ? inpaintPromptModel : promptModelFromText(inpaintPrompt),
      [],
    )
    if (!inpaintPrompt.trim()) throw failure('请输入重绘提示词')
  }

  nodeEvent.on('save', reason => {
    // Only a reload is held back; saves for other reasons go through while a tool works.
    if (reason === 'reload' && (picture.busy.value || showsStage()))
      throw failure('图片处理中，请完成后再刷新节点', 409)
  })
  nodeEvent.on('leave', () => {
    if (uploading.value || showsStage()) throw failure('图片处理中，请稍后删除节点', 409)
  })

  // Where names coincide, later entries win, so the order of the spreads matters.
  return {
    ...generating,
    ...job,
    data,
    settings,
    quotes,
    image,
    busy,
    picture,
    redrawing: computed(() => region.value !== undefined),
    history: useOutputHistory(context, {
      mediaType: 'image',
      current: () => image.value,
      disabled: () => busy.value,
      select: show,
    }),
    // Stands after the spreads and so takes the place of the `replace` in `generating`, to which
    // it passes whether the picture tools are busy.
    replace: () => generating.replace(() => picture.busy.value),
    generate,
    /** For the user, who is told when it fails. */
    send: () => press().catch(error => job.tell(error, '图片生成失败')),
  }
}

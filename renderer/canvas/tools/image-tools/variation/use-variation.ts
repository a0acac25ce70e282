import { computed, watch } from 'vue'
import { failure } from '#contracts/errors'
import { msg } from '#contracts/i18n/message'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import { waitForNodeBody } from '#renderer/canvas/core/node/node-bodies'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { canvasNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { answerWithPrice } from '#renderer/canvas/node-kit/generation/job/answer-with-price'
import { holdPage } from '#renderer/canvas/node-kit/generation/job/hold-page'
import { useHeldQuote } from '#renderer/canvas/node-kit/generation/job/held-quote'
import type { OutputChoice } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { orderedOutput } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import { storedMediaPixels } from '#renderer/canvas/node-kit/media/media-size'
import { addDerivedGeneration } from '#renderer/canvas/tools/image-tools/derived-generation'
import { modelByKey, preferredModel, referenceModels } from '#renderer/canvas/tools/image-tools/image-models'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { useImageModels } from '#renderer/canvas/tools/image-tools/use-image-models'
import { translateUi } from '#renderer/i18n'

export type VariationOutput = OutputChoice & { model: string }

export type VariationOptions = {
  /** Of the tool, translated. */
  label: string
  prompt: () => string
  output: () => VariationOutput
  change: (output: Partial<VariationOutput>) => void
}

/** The model and the price of a variation, and the one press that makes its node and orders it there. */
export function useVariation(picture: Picture, { label, prompt, output, change }: VariationOptions) {
  const { graph, node, client } = picture
  const list = useImageModels(client, referenceModels)
  const model = computed(() => modelByKey(list.models.value, output().model))

  /** What the node itself generates with comes first. */
  const own = (['model', 'size', 'ratio'] as const).filter(
    field => typeof node.data[field] === 'string' && node.data[field],
  )
  change(Object.fromEntries(own.map(field => [field, node.data[field]])))
  watch([list.models, () => output().model], ([models, key]) => {
    const chosen = preferredModel(models, key)
    if (!chosen) return
    const { size, ratio } = output()
    const picture = storedMediaPixels(node.data)
    change({ model: storedModelKey(chosen), ...orderedOutput(chosen, { size, ratio, picture }) })
  })

  const order = () => {
    const { size, ratio } = output()
    const { url: path, mimeType } = picture.image()!
    const { providerId, modelId } = model.value!
    return {
      providerId,
      modelId,
      size,
      ratio,
      images: [{ path, mimeType }],
      outputDirectory: nodeAssetFolder(node.id),
    }
  }
  const quotes = useHeldQuote({
    key: () => (model.value && picture.image() ? JSON.stringify(order()) : ''),
    estimate: signal => client.estimateImage({ ...order(), prompt: prompt() }, signal),
  })

  async function orderAt(points: number, work: CanvasWork) {
    const { model, size, ratio } = output()
    const request = { label, prompt: prompt(), model, size, ratio }
    await work.step(quotes.confirm(work.signal, points))
    const { nodeId, edgeId } = await addDerivedGeneration(picture, work, request)
    const made = graph.findNode(nodeId)
    const call = (name: string, args = {}) => canvasNodeTools(graph).call({ nodeId, name, args }, work.signal)
    await work.step(waitForNodeBody(graph, nodeId, work.signal))
    await work.step(call('node:getConfig'))
    if (graph.findNode(nodeId) !== made || !graph.findEdge(edgeId))
      throw failure('新节点或原图连接已变化，请在新节点中检查后生成', 409)
    await call('node:generateImage', { expectedGroupPoints: points })
    return { nodeId }
  }

  /** While no price shows, a press only tells it. */
  function generate() {
    const failed = translateUi(msg`${label}失败`)
    const points = quotes.held.value?.points
    if (points) return picture.finish(failed, work => holdPage(orderAt(points, work)))
    return picture.attempt(failed, work => answerWithPrice(quotes.price(work.signal)))
  }

  return { list, model, quotes, generate }
}

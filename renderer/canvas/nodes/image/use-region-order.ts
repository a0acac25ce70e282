/*
 * Holds the settings for painting a region of an image node, keeps a price for them and sends the
 * order through the node's job. The interface and the agent tools change the same reactive `wish`,
 * and `config` derives from it what is priced, remembered and sent. A change of model settles size
 * and ratio synchronously, so code that sets the model can adjust them right after. The user's
 * send and an agent's start both go through `whileStarting` and `order`, so they cannot overlap.
 * While its scope lives, this order sits in the node's `ordering` slot, where the image node's own
 * tool finds it.
 */
import { computed, nextTick, onScopeDispose, reactive, ref, watch } from 'vue'
import { failure } from '#contracts/errors'
import { wantedModel } from '#contracts/models/wanted-model'
import { promptModelFromText } from '#creative-core/prompt-model'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import { useCanvasWork } from '#renderer/canvas/core/services/canvas-work'
import { useNodeTools } from '#renderer/canvas/node-kit/functions/node-tools'
import { answerWithPrice } from '#renderer/canvas/node-kit/generation/job/answer-with-price'
import { useHeldQuote } from '#renderer/canvas/node-kit/generation/job/held-quote'
import { isSizeOffered, withChoice } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { parseStoredModelKey, storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { orderedOutput } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import { storedMediaPixels } from '#renderer/canvas/node-kit/media/media-size'
import { modelByKey, regionModels } from '#renderer/canvas/tools/image-tools/image-models'
import { SOURCE_CHANGED } from '#renderer/canvas/tools/image-tools/source-picture'
import { useImageModels } from '#renderer/canvas/tools/image-tools/use-image-models'
import { getInpaintConfigTool, setInpaintConfigTool } from './region-functions.ts'
import type { RegionSource } from './region-sources.ts'
import type { ImageNode, RegionOrdering } from './use-image-node.ts'

/** The settings of a region that is to be painted, its price, and the order. Agents can set them meanwhile. */
export function useRegionOrder({ picture, job, media, ordering }: ImageNode, region: () => RegionSource) {
  const { node, client } = picture
  // Read once at setup, while `region()` is called again wherever the current region matters. A
  // region with other values here needs a new setup.
  const { initial, fixed, allows } = region()
  const beginWork = useCanvasWork()
  const list = useImageModels(client, models => regionModels(models).filter(allows))

  const { prompt = '', size = '', ratio = '' } = initial ?? {}
  const wish = reactive({
    model: initial ? storedModelKey(initial) : '',
    prompt,
    promptModel: promptModelFromText(prompt),
    size,
    ratio,
  })
  const model = computed(() => modelByKey(list.models.value, wish.model))
  // Fills only an empty choice, so a model that came with `initial` stays. Being synchronous, it
  // has picked a model by the time code that waits for the list goes on.
  watch(list.models, ([first]) => first && (wish.model ||= storedModelKey(first)), { flush: 'sync' })
  /** The result takes the picture's place, unless the user wants it otherwise. */
  function settle() {
    if (!model.value) return
    // The remembered size and ratio were chosen for the remembered model. With another model they
    // are left out, and `orderedOutput` goes by the picture's pixels alone.
    const wanted = initial && wish.model === storedModelKey(initial) ? { size, ratio } : {}
    const pixels = picture.tool.value?.marks?.size ?? storedMediaPixels(node.data)
    Object.assign(wish, orderedOutput(model.value, { ...wanted, picture: pixels, result: 'replaces' }))
  }
  // Fires when the key changes and also when the list brings the model for a key that was there
  // before. It has to be synchronous: a later run would overwrite the size and ratio that the
  // agent tool sets just after the model.
  watch(() => model.value && wish.model, settle, { flush: 'sync' })

  // A region with `fixed` decides the size itself: the model's ordered size once the model is
  // known, `fixed.size` before that, and no ratio. The size and ratio in `wish` then have no
  // effect.
  const config = computed(() => {
    const { providerId = '', modelId } = parseStoredModelKey(wish.model)
    return {
      providerId,
      modelId,
      prompt: wish.prompt,
      size: fixed ? (model.value ? fixed.ordered(model.value) : fixed.size) : wish.size,
      ratio: fixed ? '' : wish.ratio,
    }
  })
  // Nothing is remembered before the model is known, as size and ratio are not settled by then,
  // nor while a job is pending.
  watch(config, now => model.value && !job.pending.value && region().remember?.(now))
  const isComplete = computed(() => model.value !== undefined && wish.prompt.trim() !== '')

  /** All that the price depends on: neither the prompt nor the region. */
  const priceKey = () =>
    model.value ? JSON.stringify([{ ...config.value, prompt: '' }, picture.image()]) : ''

  async function buildRequest(signal?: AbortSignal) {
    // The work is tied to `priceKey`, which blanks the prompt: typing on in the prompt does not
    // count as a change, another picture, model or size does.
    const work = beginWork({ nodes: [node], unchanged: priceKey, message: SOURCE_CHANGED, signal })
    // Picture and settings are both taken before the wait below, so they belong to the same
    // moment.
    const { url: path, mimeType } = picture.image()!
    const settings = { ...config.value, prompt: wish.prompt.trim() }
    const own = await region().request(model.value!, settings, work)
    // `own` comes last, so the region can replace the images or any setting above.
    return { ...settings, images: [{ path, mimeType }], outputDirectory: nodeAssetFolder(node.id), ...own }
  }

  const quotes = useHeldQuote({
    key: priceKey,
    // An estimate is wanted only for a selected node with a model, a prompt that is not blank and
    // an existing region, and not while a job is pending.
    wanted: () => node.selected && isComplete.value && region().exists() && !job.pending.value,
    estimate: async signal => client.estimateImage(await buildRequest(signal), signal),
  })

  const starting = ref(false)
  async function whileStarting<Result>(task: () => Promise<Result>) {
    // No wait lies between this check and setting the flag, so of two quick presses the second is
    // refused. The flag falls again when the task settles, also when it fails.
    if (starting.value || picture.busy.value) throw failure('节点正在处理', 409)
    if (!isComplete.value) throw failure('请先配置模型、提示词和选区')
    starting.value = true
    return task().finally(() => (starting.value = false))
  }

  async function order({ signal, anew }: { signal?: AbortSignal; anew?: boolean }) {
    // The request is built before the job is ordered, so a region that cannot be prepared fails
    // without a job.
    const request = await buildRequest(signal)
    return job.order({
      signal,
      unchanged: priceKey,
      refused: quotes.renew,
      async send(followed, work, jobSignal) {
        // With `anew` a price is fetched now and its quote taken; otherwise the quote comes from
        // `confirm`. Either way it is awaited as a step of the job's work, before anything is
        // generated.
        const quote = anew
          ? quotes.price(jobSignal, { anew }).then(({ quote }) => quote)
          : quotes.confirm(jobSignal)
        const expectedQuote = await work.step(quote)
        // Later fields win: what `followed` brings replaces the request's own, and nothing
        // replaces the quote.
        return client.generateImage({ ...request, ...followed, expectedQuote }, jobSignal)
      },
    })
  }

  const own: RegionOrdering = {
    modelId: () => config.value.modelId,
    regionEdit: () => model.value?.regionEdit,
    async start(signal) {
      // An agent may call before the list is there, and without it no model is chosen and the
      // order counts as incomplete.
      await list.load()
      // A fixed size goes by the quote that is held, so a running estimate has to end first. Other
      // regions are priced anew in `order` and need not wait.
      if (fixed && quotes.estimating.value) throw failure('请等待预计积分计算完成', 409)
      return whileStarting(() => order({ signal, anew: !fixed }))
    },
  }
  ordering.value = own
  // Clears the slot only if it is still this one: a successor may have been set up before this
  // scope ends, and its entry must stay.
  onScopeDispose(() => ordering.value === own && (ordering.value = undefined))

  const { register } = useNodeTools()
  const answer = () => ({
    config: { ...config.value, regionEdit: own.regionEdit() ?? null },
    models: list.models.value,
  })
  register({ ...getInpaintConfigTool, execute: () => list.load().then(answer) })
  register({
    ...setInpaintConfigTool,
    async execute({ prompt, size, ratio, ...ids }) {
      await list.load()
      if (job.run.generating.value || media.busy.value) throw failure('节点正在处理', 409)
      // All checks come before the first change to `wish`, so a refused call leaves the settings
      // as they were.
      const chosen = wantedModel(list.models.value, ids)
      if (size && chosen.unpricedSizes?.includes(size)) throw failure('积分价格待确认')
      // For a fixed region two sizes pass: its own, and the one that the chosen model would be
      // ordered with. Otherwise the model has to offer the size.
      if (size && !(fixed ? [fixed.size, fixed.ordered(chosen)].includes(size) : isSizeOffered(chosen, size)))
        throw failure('当前模型不支持该分辨率')
      if (ratio && !chosen.imageRatios?.includes(ratio)) throw failure('当前模型不支持该比例')
      // This runs `settle` at once; the line below then puts the agent's size and ratio over the
      // settled ones.
      wish.model = storedModelKey(chosen)
      Object.assign(wish, withChoice(chosen, wish, { size, ratio }))
      // An empty prompt clears the text, while an absent one leaves it. Both forms of the prompt
      // change together.
      if (prompt !== undefined) Object.assign(wish, { prompt, promptModel: promptModelFromText(prompt) })
      await nextTick() // a region of the other kind has gone by then
      return answer()
    },
  })

  return {
    list,
    wish,
    model,
    quotes,
    isComplete,
    starting,
    /** While no price shows, a press only tells it. */
    send: () =>
      whileStarting<unknown>(() =>
        quotes.held.value ? order({}) : answerWithPrice(quotes.price(beginWork().signal)),
      ).catch(error => job.tell(error, '局部重绘失败')),
  }
}

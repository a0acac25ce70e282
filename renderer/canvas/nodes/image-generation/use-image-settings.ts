import { until } from '@vueuse/core'
import { computed, nextTick, shallowRef, watch } from 'vue'
import type { ImageModel } from '#contracts/models/media-models'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { isSizeOffered, type OutputChoice } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { orderedOutput } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import { useMediaModels } from '#renderer/canvas/node-kit/generation/models/use-media-models'
import { promptWithTexts } from '#renderer/canvas/node-kit/generation/prompt-text'
import type { NodeReferences } from '#renderer/canvas/node-kit/generation/references/use-node-references'
import type { GenerationClient } from '#renderer/generation'
import { fitSettings } from './fit-settings.ts'
import { picturesOf, priceKey, type ImageWish } from './image-order.ts'
import type { ImageGenerationData, ImageSettings } from './image-settings.ts'
import { settingsIssue, type SourceContext } from './settings-issue.ts'
import { useSourceImage } from './use-source-image.ts'

/** A region of the node's own picture that is to be redrawn. */
export type RedrawnPicture = { media: MediaValue; size: Size }

const redrawModel = (model: ImageModel): ImageModel => ({
  ...model,
  maxCount: 1,
  supportsLayerDecomposition: false,
  supportsTransparent:
    model.supportsTransparent && model.transparentInput === 'any-image' && model.regionEdit === 'mask',
})

/** The node's model and settings, and what still keeps them from being ordered. */
export function useImageSettings(
  node: GraphNode,
  data: () => ImageGenerationData,
  references: NodeReferences,
  client: GenerationClient,
  redraw: () => RedrawnPicture | undefined,
) {
  const list = useMediaModels(node, client, 'image')
  const { model } = list

  watch(model, (chosen, before) => {
    if (!chosen) return
    const isOther = before && storedModelKey(before) !== storedModelKey(chosen)
    if (isOther || !isSizeOffered(chosen, data().size)) Object.assign(data(), fitSettings(data(), chosen))
  })

  /** What was chosen for the redraw that is open, or about to be. */
  const redrawn = shallowRef<Partial<OutputChoice>>({})
  const isRedrawing = computed(() => redraw() !== undefined)
  watch(
    [() => data().model, isRedrawing],
    ([, now], [key]) => {
      if (!now || key !== data().model) redrawn.value = {}
    },
    { flush: 'sync' },
  )

  /** What an order goes out with. A redraw takes the picture's place, whatever else the node is set to make. */
  const current = computed((): ImageSettings => {
    const picture = redraw()?.size
    const { background } = data()
    if (!model.value || !picture) return data()
    return {
      ...data(),
      ...orderedOutput(model.value, { ...redrawn.value, picture, result: 'replaces' }),
      count: 1,
      layerDecomposition: false,
      background: redrawModel(model.value).supportsTransparent ? background : 'opaque',
    }
  })
  function change({ size, ratio, ...others }: Partial<ImageSettings>) {
    const output = { ...(size !== undefined && { size }), ...(ratio !== undefined && { ratio }) }
    if (isRedrawing.value) redrawn.value = { ...redrawn.value, ...output }
    Object.assign(data(), others, !isRedrawing.value && output)
  }

  const arriving = () => (redraw() ? [] : references.references.value)
  const pictures = computed(() => picturesOf(arriving()))
  const isReadBy = ({ transparentInput, supportsLayerDecomposition }: ImageModel) =>
    transparentInput === 'alpha-png' || supportsLayerDecomposition
  const source = useSourceImage(() =>
    model.value && isReadBy(model.value) && pictures.value.length === 1 ? pictures.value[0] : undefined,
  )
  const context = computed((): SourceContext => ({
    referenceCount: redraw() ? 1 : pictures.value.length,
    inpaint: redraw() !== undefined,
    original: source.original.value,
    reading: source.reading.value,
  }))

  const wish = computed(
    (): ImageWish | undefined =>
      model.value && {
        nodeId: node.id,
        prompt: redraw() ? data().inpaintPrompt : data().prompt,
        settings: current.value,
        model: model.value,
        references: arriving(),
        redraw: redraw()?.media,
      },
  )
  const issue = computed(() => (model.value ? settingsIssue(current.value, model.value, context.value) : ''))

  const ready = computed(() => {
    if (redraw()) return Boolean(model.value?.regionEdit && !issue.value && data().inpaintPrompt.trim())
    const arriving = references.references.value
    return (
      model.value !== undefined &&
      !issue.value &&
      arriving.every(({ value }) => value !== undefined) &&
      (data().layerDecomposition || promptWithTexts(data().prompt, arriving) !== '')
    )
  })

  /** Waits until the settings have been fitted to the model, and the picture that it starts from has been read. */
  async function settled() {
    await nextTick()
    await until(source.reading).toBe(false)
  }

  return {
    ...list,
    current,
    change,
    /** Before a redraw opens that the user has set up elsewhere. */
    prepareRedraw: (output: OutputChoice) => void (redrawn.value = output),
    /** The model with what it can do in the present mode. */
    effectiveModel: computed(() => model.value && (redraw() ? redrawModel(model.value) : model.value)),
    context,
    wish,
    issue,
    ready,
    priceKey: () => (wish.value ? priceKey(wish.value) : ''),
    settled,
    /** Whoever stores settings for it does so afterwards. */
    choose(chosen: Pick<ImageModel, 'providerId' | 'modelId'>) {
      data().model = storedModelKey(chosen)
      return settled()
    },
  }
}

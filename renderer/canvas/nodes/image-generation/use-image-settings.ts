import { computed, watch } from 'vue'
import type { ImageModel } from '#contracts/models/media-models'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/model-key'
import { useMediaModels } from '#renderer/canvas/node-kit/generation/use-media-models'
import type { NodeReferences } from '#renderer/canvas/node-kit/generation/use-node-references'
import type { GraphNode } from '#renderer/canvas/core/graph/canvas-graph'
import type { GenerationClient } from '#renderer/shell'
import { isSizeOffered } from '#renderer/canvas/node-kit/generation/image-sizes'
import { fitSettings } from './fit-settings.ts'
import { picturesOf, priceKey, type ImageWish } from './image-order.ts'
import type { ImageGenerationData } from './image-settings.ts'
import { promptWithTexts } from './prompt-text.ts'
import { settingsIssue, type SourceContext } from './settings-issue.ts'
import { useSourceImage } from './use-source-image.ts'

export type ImageNodeSettings = ReturnType<typeof useImageSettings>

/** The node's model and settings, and what still keeps them from being ordered. */
export function useImageSettings(
  node: GraphNode,
  data: () => ImageGenerationData,
  references: NodeReferences,
  client: GenerationClient,
) {
  const list = useMediaModels(node, client, 'image')
  const { model } = list

  watch(model, (chosen, before) => {
    if (!chosen) return
    const isOther = before && storedModelKey(before) !== storedModelKey(chosen)
    if (isOther || !isSizeOffered(chosen, data().size)) Object.assign(data(), fitSettings(data(), chosen))
  })

  const pictures = computed(() => picturesOf(references.references.value))
  const isReadBy = ({ transparentInput, supportsLayerDecomposition }: ImageModel) =>
    transparentInput === 'alpha-png' || supportsLayerDecomposition
  const source = useSourceImage(() =>
    model.value && isReadBy(model.value) && pictures.value.length === 1 ? pictures.value[0] : undefined,
  )
  const context = computed((): SourceContext => ({
    referenceCount: pictures.value.length,
    original: source.original.value,
    reading: source.reading.value,
  }))

  const wish = computed(
    (): ImageWish | undefined =>
      model.value && {
        nodeId: node.id,
        prompt: data().prompt,
        settings: data(),
        model: model.value,
        references: references.references.value,
      },
  )
  const issue = computed(() => (model.value ? settingsIssue(data(), model.value, context.value) : ''))

  const ready = computed(() => {
    const arriving = references.references.value
    const { maxReferences = 0, maxCombinedImages = Infinity } = model.value ?? {}
    const pictureCount = arriving.filter(({ dataType }) => dataType === 'IMAGE').length
    return (
      model.value !== undefined &&
      !issue.value &&
      arriving.every(({ value }) => value !== undefined) &&
      pictureCount <= maxReferences &&
      pictureCount + data().count <= maxCombinedImages &&
      (data().layerDecomposition || promptWithTexts(data().prompt, arriving) !== '')
    )
  })

  return { ...list, context, wish, issue, ready, priceKey: () => (wish.value ? priceKey(wish.value) : '') }
}

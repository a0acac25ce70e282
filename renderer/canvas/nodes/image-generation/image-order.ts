import type { ImageModel } from '#contracts/models/media-models'
import { nodeAssetFolder } from '#renderer/canvas/core/node/node-asset-paths'
import type { TargetInputValue } from '#renderer/canvas/core/ports/data-flow'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { promptWithTexts } from '#renderer/canvas/node-kit/generation/prompt-text'
import { pickModelParameters } from '#renderer/canvas/node-kit/generation/settings/model-controls'
import type { ImageRequest } from '#renderer/generation'
import { namedSettings, type ImageSettings } from './image-settings.ts'

export type ImageWish = {
  nodeId: string
  prompt: string
  settings: ImageSettings
  model: ImageModel
  /** In the user's order. */
  references: readonly TargetInputValue[]
  /** The node's own picture, where a region of it is to be redrawn. It has no references then. */
  redraw?: MediaValue
}

/** What a node orders, and asks the price of. */
export function imageOrder({ nodeId, prompt, settings, model, references, redraw }: ImageWish): ImageRequest {
  return {
    providerId: model.providerId,
    modelId: model.modelId,
    prompt: promptWithTexts(prompt, references),
    ...namedSettings(settings),
    parameters: pickModelParameters(model, 'text', settings.parameters),
    images: (redraw ? [redraw] : picturesOf(references)).map(({ url, mimeType }) => ({
      path: url,
      mimeType,
    })),
    outputDirectory: nodeAssetFolder(nodeId),
  }
}

export const picturesOf = (references: readonly TargetInputValue[]) =>
  references.flatMap(({ dataType, value }) => (dataType === 'IMAGE' && value ? [value as MediaValue] : []))

/** All that the price depends on, as one text. The prompt costs nothing. */
export function priceKey(wish: ImageWish) {
  const { prompt: _prompt, ...order } = imageOrder(wish)
  const { creditsPerImage, creditsPerImageBySize } = wish.model
  return JSON.stringify([creditsPerImage, creditsPerImageBySize, order])
}

/** A picture and its layers. */
const MOST_LAYERS = 17

/** How many results the order can have. */
export const resultSlots = ({ count, layerDecomposition }: ImageSettings) =>
  layerDecomposition ? MOST_LAYERS : Math.max(1, Math.floor(count))

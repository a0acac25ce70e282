import type { MediaModel } from '#contracts/models/media-models'
import { customerModelName, modelIdentifierText } from '#contracts/models/model-display'

/** How nodes store their model. It is compared as text, so nothing else makes such a key. */
export const storedModelKey = ({ providerId, modelId }: Pick<MediaModel, 'providerId' | 'modelId'>) =>
  JSON.stringify([providerId, modelId])

/** What is known of a model that isn't in the list. Older canvases store a plain id. */
export function parseStoredModelKey(key: unknown): { modelId: string; providerId?: string } {
  const modelId = modelIdentifierText(key)
  const pair = Array.isArray(key) ? key : modelId && modelId !== String(key).trim() && JSON.parse(String(key))
  return modelId && pair ? { modelId, providerId: pair[0] } : { modelId }
}

/** The name by which users know it. */
export const selectionModelId = ({ modelId }: Pick<MediaModel, 'modelId'>) => customerModelName(modelId)

import type { MediaModel } from '#contracts/models/media-models'

/** How nodes store their model. It is compared as text, so nothing else makes such a key. */
export const storedModelKey = ({ providerId, modelId }: Pick<MediaModel, 'providerId' | 'modelId'>) =>
  JSON.stringify([providerId, modelId])

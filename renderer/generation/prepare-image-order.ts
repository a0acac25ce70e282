import type { ImageModel } from '#contracts/models/media-models'
import type { WorkspaceFileClient } from '#renderer/files'
import { loadMediaModels } from '#renderer/models'
import type { ImageRequest } from './generation-requests.ts'
import { prepareImageReferences } from './image-references.ts'
import { resolveImageSize } from './image-size.ts'

/** What an order and its estimate have in common. Fields that are left out are not sent. */
export async function prepareImageOrder(
  request: ImageRequest,
  files: WorkspaceFileClient,
  signal?: AbortSignal,
) {
  const models = await loadMediaModels()
  const model = models.find(
    ({ providerId, modelId }) => providerId === request.providerId && modelId === request.modelId,
  ) as ImageModel | undefined
  const references = await prepareImageReferences(request, model, files, signal)
  signal?.throwIfAborted()
  const { referenceRoles, parameters = {}, count } = request
  return {
    model: request.modelId,
    providerId: request.providerId,
    prompt: request.prompt,
    referenceRoles: model?.referenceRoles?.length && referenceRoles?.length ? referenceRoles : undefined,
    size: resolveImageSize(model, request),
    ratio: request.ratio || undefined,
    format: request.format || undefined,
    count: Math.max(1, Math.trunc(Number(count)) || 1),
    background: request.background || undefined,
    quality: request.quality || undefined,
    inputFidelity: request.inputFidelity || undefined,
    layerDecomposition: request.layerDecomposition || undefined,
    optimizePrompt: request.optimizePrompt || undefined,
    parameters: Object.keys(parameters).length ? parameters : undefined,
    edit: request.edit,
    ...references,
  }
}

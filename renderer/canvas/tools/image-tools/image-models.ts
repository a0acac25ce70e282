/*
 * Narrows the list of media models to those that can do a given picture job, and picks one of
 * them. The filters keep the order of the list, which matters because the first model is the
 * fallback choice.
 */
import type { ImageModel, MediaModel } from '#contracts/models/media-models'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'

export const imageModels = (models: readonly MediaModel[]) =>
  models.filter((model): model is ImageModel => model.type === 'image')

/** The image models that can start from a picture. */
export const referenceModels = (models: readonly MediaModel[]) =>
  imageModels(models).filter(({ maxReferences = 0 }) => maxReferences > 0)

export const regionModels = (models: readonly MediaModel[]) =>
  imageModels(models).filter(({ regionEdit }) => regionEdit)

/**
 * A layer size counts only if the model also lists it as an image size: 2K and 4K against 1K and
 * 2K leaves 2K. If either list is missing, nothing is left.
 */
export const usableLayerSizes = ({ layerSizes = [], imageSizes = [] }: ImageModel) =>
  layerSizes.filter(size => imageSizes.includes(size))

export const layerModels = (models: readonly MediaModel[]) =>
  imageModels(models).filter(model => model.supportsLayerDecomposition && usableLayerSizes(model).length)

/**
 * The key comes from stored node data and may be anything; what matches no model gives undefined.
 */
export const modelByKey = (models: readonly ImageModel[], key: unknown) =>
  models.find(model => storedModelKey(model) === key)

/** The one that a node has, where it is among them. */
export const preferredModel = (models: readonly ImageModel[], key: unknown) =>
  modelByKey(models, key) ?? models[0]

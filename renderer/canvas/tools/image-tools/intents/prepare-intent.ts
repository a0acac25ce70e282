/*
 * Turns a chosen picture edit, or a split into layers, into a filled-in generation node beside the
 * picture. For an edit, the output is first settled with intentOutput, and the finished request is
 * checked again before a node is made. Layers skip that path, since their model and size are
 * chosen here from what the node already has. Both end in addDerivedGeneration, which joins the
 * new node to its source and starts no generation.
 */
import { failure } from '#contracts/errors'
import type { ImageModel } from '#contracts/models/media-models'
import type { CanvasWork } from '#renderer/canvas/core/services/canvas-work'
import {
  firstListed,
  isSizeOffered,
  type OutputChoice,
} from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { storedModelKey } from '#renderer/canvas/node-kit/generation/models/model-key'
import { orderedOutput, type OutputWish } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import { addDerivedGeneration } from '#renderer/canvas/tools/image-tools/derived-generation'
import {
  layerModels,
  preferredModel,
  usableLayerSizes,
} from '#renderer/canvas/tools/image-tools/image-models'
import type { Picture } from '#renderer/canvas/tools/image-tools/picture'
import { translateUi } from '#renderer/i18n'
import { imageIntentById } from './image-intents.ts'

export type IntentRequest = OutputChoice & { id: string; model: ImageModel; prompt: string; quality?: string }

export const NO_INTENT_MODEL = '暂无支持此图片操作的可用模型'
export const REDRAW = 'image:ai-redraw'

/**
 * A value that is missing or empty passes, meaning no choice was made. One that is given fails if
 * the model has no such list.
 */
const isListed = (value: string | undefined, list: string[] = []) => !value || list.includes(value)

/** A redraw is as large as the model can make it; the others keep the picture's size. */
export function intentOutput(id: string, model: ImageModel, wish: OutputWish) {
  // Only what was wished for is checked here; orderedOutput gets the wish with its gaps.
  const { size, ratio } = wish
  if ((size && !isSizeOffered(model, size)) || !isListed(ratio, model.imageRatios))
    throw failure(NO_INTENT_MODEL)
  return orderedOutput(model, { ...wish, result: id === REDRAW ? 'improves' : 'replaces' })
}

/**
 * Stricter than intentOutput: the size is put to the model in every case, while ratio and quality
 * may still be empty.
 */
export function assertIntentFits({ model, size, ratio, quality }: IntentRequest) {
  if (!isSizeOffered(model, size) || !isListed(ratio, model.imageRatios) || !isListed(quality, model.quality))
    throw failure(NO_INTENT_MODEL)
}

export function prepareIntent(picture: Picture, work: CanvasWork, request: IntentRequest) {
  // This function isn't async, so a request that doesn't fit throws at the call itself and not
  // through the returned promise. The id must be one of imageIntents, as its label is read below
  // without a check.
  assertIntentFits(request)
  const { id, model, prompt, size, ratio, quality } = request
  return addDerivedGeneration(picture, work, {
    label: translateUi(imageIntentById(id)!.label),
    prompt: prompt.trim(),
    model: storedModelKey(model),
    size,
    ratio,
    ...(quality && { quality }),
    ...(id === 'image:remove-background' && { background: 'transparent', format: 'png' }),
  })
}

/** A node that parts the picture into layers. */
export async function prepareLayers(picture: Picture, work: CanvasWork) {
  const { data } = picture.node
  // Prefers the node's own model if it can make layers, and otherwise takes the first that can.
  const model = preferredModel(layerModels(await work.step(picture.models())), data.model)
  if (!model) throw failure('当前模型不支持图层拆分')
  // Never empty, because layerModels keeps only models with a usable size. That is what lets the
  // first one stand in when firstListed finds nothing.
  const sizes = usableLayerSizes(model)
  return addDerivedGeneration(picture, work, {
    label: translateUi('图层分离'),
    prompt: '',
    model: storedModelKey(model),
    size: firstListed(sizes, data.size) || sizes[0]!,
    ratio: 'auto',
    layerDecomposition: true,
  })
}

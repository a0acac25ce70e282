/*
 * Checks an agent's wish against what an image model lists and returns the first objection as a
 * message. Fields left out or empty pass. Nothing is changed here, so a caller can ask before it
 * applies the wish.
 */
import { msg } from '#contracts/i18n/message'
import type { ImageModel } from '#contracts/models/media-models'
import { isSizeOffered } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import type { ImageSettings } from './image-settings.ts'

/** Why a model can't be set up like that, so that an agent can mend its call; empty when it can. */
export function configRefusal(model: ImageModel, wish: Partial<ImageSettings>, pictureCount: number) {
  const { size, ratio, count = 1, background, layerDecomposition } = wish
  const { imageSizes = [], imageRatios = [] } = model
  if (size && model.unpricedSizes?.includes(size)) return '积分价格待确认'
  // An empty list gets its own message, as the next one would name no choices.
  if (size && !imageSizes.length) return '当前模型没有列出可选分辨率'
  if (size && !isSizeOffered(model, size))
    return msg`当前模型不支持分辨率 ${size}，可选：${imageSizes.join(', ')}`
  if (ratio && !imageRatios.length) return '当前模型没有列出可选比例'
  if (ratio && !imageRatios.includes(ratio))
    return msg`当前模型不支持比例 ${ratio}，可选：${imageRatios.join(', ')}`
  const lists = {
    format: model.formats,
    quality: model.quality,
    inputFidelity: model.inputFidelity,
    optimizePrompt: model.optimizePromptModes,
  }
  // The keys are also the names of the settings: quality 'high' on a model that lists only 'low'
  // is refused as `quality=high`. A model without a list refuses every non-empty value.
  for (const [key, list] of Object.entries(lists)) {
    const value = wish[key as keyof typeof lists]
    if (value && !list?.includes(value)) return msg`当前模型不支持 ${key}=${value}`
  }
  // A missing or zero maximum counts as 1.
  if (count > (model.maxCount || 1)) return '生成张数超过当前模型上限'
  if (background === 'transparent' && !model.supportsTransparent) return '当前模型不支持透明背景'
  if (layerDecomposition && (!model.supportsLayerDecomposition || pictureCount !== 1))
    return '图层拆分需要支持该能力的模型和一张参考图片'
  return ''
}

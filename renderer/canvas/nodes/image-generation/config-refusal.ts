// i18n-ignore-file: agents read it
import type { ImageModel } from '#contracts/models/media-models'
import { isSizeOffered } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import type { ImageSettings } from './image-settings.ts'

/** Why a model can't be set up like that, so that an agent can mend its call; empty when it can. */
export function configRefusal(model: ImageModel, wish: Partial<ImageSettings>, pictureCount: number) {
  const { size, ratio, count = 1, background, layerDecomposition } = wish
  const { imageSizes = [], imageRatios = [] } = model
  const unlisted = (what: string, value: string, list: string[]) =>
    list.length ? `当前模型不支持${what} ${value}，可选：${list.join('、')}` : `当前模型没有列出可选${what}`

  if (size && model.unpricedSizes?.includes(size)) return '积分价格待确认'
  if (size && !(imageSizes.length && isSizeOffered(model, size))) return unlisted('分辨率', size, imageSizes)
  if (ratio && !imageRatios.includes(ratio)) return unlisted('比例', ratio, imageRatios)
  const lists = {
    format: model.formats,
    quality: model.quality,
    inputFidelity: model.inputFidelity,
    optimizePrompt: model.optimizePromptModes,
  }
  for (const [key, list] of Object.entries(lists)) {
    const value = wish[key as keyof typeof lists]
    if (value && !list?.includes(value)) return `当前模型不支持 ${key}=${value}`
  }
  if (count > (model.maxCount || 1)) return '生成张数超过当前模型上限'
  if (background === 'transparent' && !model.supportsTransparent) return '当前模型不支持透明背景'
  if (layerDecomposition && (!model.supportsLayerDecomposition || pictureCount !== 1))
    return '图层拆分需要支持该能力的模型和一张参考图片'
  return ''
}

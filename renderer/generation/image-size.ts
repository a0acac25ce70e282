import { failure } from '#contracts/errors'
import type { ImageModel, SizeRule } from '#contracts/models/media-models'

/** Whether a size such as "1536x1024" suits a model that takes sizes of one's own. */
export function isSizeAllowed(rule: SizeRule | null | undefined, size: string) {
  const [, width = 0, height = 0] = /^(\d+)x(\d+)$/.exec(size)?.map(Number) ?? []
  if (!rule || width < 1 || height < 1) return false
  const { multipleOf, maxEdge, minPixels, maxPixels, minRatio, maxRatio } = rule
  if (multipleOf && (width % multipleOf || height % multipleOf)) return false
  if (maxEdge && Math.max(width, height) > maxEdge) return false
  const pixels = width * height
  const ratio = width / height
  return minPixels <= pixels && pixels <= maxPixels && minRatio <= ratio && ratio <= maxRatio
}

type Wish = { size?: string; ratio?: string }

/** The size to order: the wished one when the model has it, else the one nearest to the wished shape. */
export function resolveImageSize(model: ImageModel | undefined, { size, ratio }: Wish) {
  const { imageSizes = [], customSize } = model ?? {}
  const sizes = model?.sizes?.length ? model.sizes : imageSizes.map(value => ({ value, ratio: undefined }))
  if (!size) {
    const shaped = (shape?: string) => sizes.find(entry => shape && entry.ratio === shape)
    return (shaped(ratio) ?? shaped('1:1') ?? sizes[0])?.value
  }
  const isOwn = customSize && /^\d{2,5}x\d{2,5}$/.test(size)
  if (!isOwn && !sizes.some(({ value }) => value === size)) throw failure('当前模型不支持这个生成尺寸')
  return size
}

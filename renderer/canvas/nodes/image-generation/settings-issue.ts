import { msg, type Message } from '#contracts/i18n/message'
import type { ImageModel } from '#contracts/models/media-models'
import type { ImageSettings } from './image-settings.ts'

/** What is known of the pictures that a generation starts from. */
export type SourceContext = {
  /** Pictures that have arrived. */
  referenceCount: number
  /** The only one, once it has been read. */
  original?: SourceImage
  reading?: boolean
  /** A region of the node's own picture is to be redrawn. */
  inpaint?: boolean
}

export type SourceImage = { format: 'png' | 'jpeg'; pixels: number; hasAlpha: boolean }

/** Why the settings can't be ordered, as a translation key; empty when they can. */
export function settingsIssue(
  settings: ImageSettings,
  model: ImageModel,
  context: SourceContext,
): Message | string {
  const { background, format, layerDecomposition, size, count } = settings
  const transparency = background === 'transparent' && transparencyIssue(model, format, context)
  if (transparency) return transparency
  if (layerDecomposition) return layersIssue(model, size, context)
  const references = mostReferences(model)
  if (!context.inpaint && context.referenceCount > references)
    return references ? msg`当前模型最多支持 ${references} 张参考图` : '当前模型不支持参考图'
  const fits =
    Number.isSafeInteger(count) && count >= 1 && count <= mostResults(model, context.referenceCount)
  return fits ? '' : '生成数量超出当前上限，请重新选择'
}

/** Some models count references and results together, and one of these there has to be. */
const mostReferences = ({ maxReferences = 0, maxCombinedImages = Infinity }: ImageModel) =>
  Math.min(maxReferences, maxCombinedImages - 1)

/** Some models count references and results together. */
export function mostResults({ maxCount, maxCombinedImages = Infinity }: ImageModel, referenceCount: number) {
  return Math.max(1, Math.min(maxCount || 1, maxCombinedImages - referenceCount))
}

export function transparencyIssue(model: ImageModel, format: string, context: SourceContext) {
  if (!model.supportsTransparent) return '当前模型不支持透明背景'
  if (context.inpaint && model.transparentInput === 'alpha-png') return '透明背景不能和局部重绘一起使用'
  const issue = formatIssue(model, format)
  if (issue || model.transparentInput !== 'alpha-png') return issue
  if (context.referenceCount !== 1) return '透明背景只支持单张参考图的图生图'
  if (context.reading) return '正在读取…'
  const { format: kind, hasAlpha } = context.original ?? {}
  return kind === 'png' && hasAlpha ? '' : '透明背景需要输入带透明通道的 png 图片'
}

/** Whether a file of the format can be transparent; without one, the model's first counts. */
export function formatIssue({ transparentInput, formats = [] }: ImageModel, format: string) {
  if (!transparentInput) return '模型参数暂不可用'
  const used = format || formats[0] || ''
  if (transparentInput === 'alpha-png') return used === 'png' ? '' : '透明背景需要输出 png 格式'
  return used === 'png' || used === 'webp' ? '' : '透明背景需要输出 png 或 webp 格式'
}

const LEAST_LAYERED_PIXELS = 512 * 512

export function layersIssue(model: ImageModel, size: string, context: SourceContext) {
  const { referenceCount, reading, original } = context
  if (!model.supportsLayerDecomposition) return '当前模型不支持图层拆分'
  if (context.inpaint) return '图层拆分不能和局部重绘一起使用'
  if (referenceCount !== 1) return '图层拆分只支持单张参考图'
  if (!model.layerSizes?.includes(size)) return '图层拆分的尺寸只支持 1K / 1.5K / 2K / auto'
  if (reading) return '正在读取…'
  if (!original || original.pixels < LEAST_LAYERED_PIXELS)
    return '图层分离需要一张 JPEG 或 PNG 原图，至少 262144 像素'
  return ''
}

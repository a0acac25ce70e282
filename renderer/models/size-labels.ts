/*
 * Turns a size such as 1536x1024 into the shape and the tier that a label shows. mediaSizeLabel
 * joins the two: the shape is the given ratio or comes from aspectRatioOf, the tier comes from
 * modelResolutionLabel when a model is given. That one picks between two measures, the longer side
 * and the area, and leaves the area to resolutionLabel. Nothing here keeps state.
 */
import type { ImageModel, SizeOption } from '#contracts/models/media-models'
import { OFFICIAL_PROVIDER_ID } from '#contracts/models/text-models'
import { translateUi } from '#renderer/i18n'

/** What tells how a model's sizes are named. */
export type SizedModel = Partial<
  Pick<ImageModel, 'providerId' | 'modelId' | 'fixedResolution' | 'sizeTierRule'>
> & {
  publicId?: string
  id?: string
  sizes?: SizeOption[]
}

/**
 * The first ratio within 5% wins, so the order counts: 780x1000 is 3:4, which stands before 4:5.
 */
const COMMON_RATIOS = '1:1 2:3 3:2 3:4 4:3 4:5 5:4 9:16 16:9 1:2 2:1 9:21 21:9'.split(' ')
const TIERS = [1, 1.5, 2, 3, 4, 6, 8, 12, 16]
/** Models whose makers name sizes by the longer side. */
const LONG_EDGE_MODELS = ['gpt-image-2', 'gpt-image-2.5-flare', 'gpt-image-2.5-sunburst']

/** Such as "16:9 · 2K". */
export function mediaSizeLabel(size: string, ratio = '', autoText = translateUi('自动'), model?: SizedModel) {
  if (!size) return ''
  if (isAuto(size)) return autoText
  const shape = ratio && !isAuto(ratio) ? ratio : aspectRatioOf(size)
  const tier = model ? modelResolutionLabel(size, model) : resolutionLabel(size)
  return [shape, tier].filter(Boolean).join(' · ')
}

/** The common ratio that a size is meant to have, or its own when that is a simple one. */
export function aspectRatioOf(size: string) {
  const [width = 0, height = 0] = readSize(size) ?? []
  if (!width || !height) return ''
  const ratio = width / height
  const common = COMMON_RATIOS.find(text => {
    const [across = 0, down = 1] = text.split(':').map(Number)
    return Math.abs(across / down - ratio) < ratio * 0.05
  })
  const terms = lowestTerms(width, height)
  // 3000x1000 is close to no common ratio and becomes 3:1; 3000x1001 can't be reduced and gets
  // none.
  return common ?? (Math.max(...terms) <= 21 ? terms.join(':') : '')
}

/** The size's tier by its area, such as "2K". Texts that are no size stay as they are. */
export function resolutionLabel(size: string, sizeLabel = '') {
  const text = size.trim()
  if (!text || isAuto(text)) return ''
  if (/^(\d+(\.\d+)?k|\d+p)$/i.test(text)) return text.toUpperCase()
  const sides = readSize(text)
  if (!sides) return size
  const [named] = /(?<![\w.])\d+(\.\d+)?\s*K(?!\w)/i.exec(sizeLabel) ?? []
  if (named) return named.toUpperCase()
  // By area this would be 2880 / 1024 ≈ 2.8, and so 3K.
  if (Math.max(...sides) === 3840 && Math.min(...sides) === 2160) return '4K'
  // The side of a square with the same area, in units of 1024: 768x768 gives 0.75 and is still 1K.
  const edge = Math.sqrt(sides[0] * sides[1]) / 1024
  if (edge < 0.75) return '<1K'
  return `${TIERS.reduce((near, tier) => (Math.abs(tier - edge) < Math.abs(near - edge) ? tier : near))}K`
}

export function modelResolutionLabel(size: string, model: SizedModel) {
  if (model.fixedResolution) return ''
  const { providerId = OFFICIAL_PROVIDER_ID, sizes = [] } = model
  const id = model.modelId || model.publicId || model.id || ''
  const isLongEdge = providerId === OFFICIAL_PROVIDER_ID && LONG_EDGE_MODELS.includes(id)
  // A rule that the model brings goes before the list of names, which counts for the official
  // provider alone; a model without a provider is taken for an official one.
  const rule = model.sizeTierRule ?? (isLongEdge ? 'long-edge' : 'pixel-area')
  if (rule === 'long-edge') return longEdgeTier(size)
  return resolutionLabel(size, sizes.find(({ value }) => value === size)?.label)
}

function longEdgeTier(size: string) {
  if (/^[124]k$/i.test(size)) return size.toUpperCase()
  // Stricter than readSize: a size with spaces, × or * gets an empty tier.
  const [, width, height] = /^(\d+)x(\d+)$/i.exec(size) ?? []
  if (!Number(width) || !Number(height)) return ''
  const edge = Math.max(Number(width), Number(height))
  return edge <= 1024 ? '1K' : edge <= 2048 ? '2K' : '4K'
}

const isAuto = (text: string) => /^auto$/i.test(text)

/**
 * A side of 0 gets through; aspectRatioOf turns it away before it divides.
 */
function readSize(size: string): [number, number] | undefined {
  const [, width, height] = /^\s*(\d+)\s*[x×*]\s*(\d+)\s*$/i.exec(size) ?? []
  return width ? [Number(width), Number(height)] : undefined
}

/**
 * Takes whole numbers that aren't both 0, as the divisor would be 0 then. 1920 and 1080 share 120,
 * which leaves 16 and 9.
 */
export function lowestTerms(width: number, height: number): [number, number] {
  const divisor = greatestCommonDivisor(width, height)
  return [width / divisor, height / divisor]
}

const greatestCommonDivisor = (a: number, b: number): number => (b ? greatestCommonDivisor(b, a % b) : a)

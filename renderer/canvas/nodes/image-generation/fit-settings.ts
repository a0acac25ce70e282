import type { ImageModel } from '#contracts/models/media-models'
import { leadingNumber, ratioForSize, startingSize } from '#contracts/models/model-defaults'
import {
  isSizeOffered,
  parseSizeDimensions,
  ratioValue,
} from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { pickModelParameters } from '#renderer/canvas/node-kit/generation/settings/model-controls'
import type { ImageSettings } from './image-settings.ts'

/** Up to so many pixels, a size belongs to the tier. */
const TIERS = [
  [1, 1_200_000],
  [1.5, 2_650_000],
  [2, 4_700_000],
  [3, 10_000_000],
  [4, Infinity],
] as const

/** The settings as a newly chosen model can take them, as near as possible to what they were. */
export function fitSettings(settings: ImageSettings, model: ImageModel): ImageSettings {
  const { formats = [], quality = [], inputFidelity = [], optimizePromptModes = [] } = model
  const listed = <T extends string>(value: T, values: readonly string[]) =>
    values.includes(value) ? value : ''
  return {
    ...settings,
    ...fitSize(settings, model),
    format: listed(settings.format, formats) || formats[0] || '',
    background: model.supportsTransparent ? settings.background : 'opaque',
    quality: listed(settings.quality, quality),
    inputFidelity: listed(settings.inputFidelity, inputFidelity),
    parameters: pickModelParameters(model, 'text', settings.parameters),
    count: Math.max(1, Math.min(settings.count || 1, model.maxCount || 1)),
    layerDecomposition: settings.layerDecomposition && Boolean(model.supportsLayerDecomposition),
    optimizePrompt: listed(settings.optimizePrompt, optimizePromptModes),
  }
}

function fitSize(settings: ImageSettings, model: ImageModel) {
  const { imageSizes = [], imageRatios = [] } = model
  let { size, ratio } = settings
  if (imageSizes.length && !isSizeOffered(model, size)) {
    const ordered = imageSizes.toSorted((one, other) => leadingNumber(one) - leadingNumber(other))
    const sides = parseSizeDimensions(size.toLowerCase())
    const tiers = ordered.filter(value => /^\d+(\.\d+)?K$/i.test(value))
    if (sides && tiers.length) {
      const [width, height] = sides
      size = nearestTier(tiers, width * height)
      ratio =
        imageRatios.find(offered => Math.abs((ratioValue(offered) ?? 0) - width / height) < 0.025) ?? ratio
    } else size = startingSize(model, ratio)
  }
  return { size, ratio: ratioForSize(model, size, ratio) }
}

/** Of two that are equally near, the larger one. */
function nearestTier(tiers: readonly string[], pixels: number) {
  const [wanted] = TIERS.find(([, most]) => pixels <= most)!
  const distance = (tier: string) => Math.abs(leadingNumber(tier) - wanted)
  return tiers.reduce((near, tier) => (distance(tier) <= distance(near) ? tier : near))
}

/*
 * Carries image settings over to another model. Size and ratio are matched together by `fitSize`;
 * the other choices are kept where the model lists them and otherwise fall back to a default.
 */
import type { ImageModel } from '#contracts/models/media-models'
import {
  isSizeOffered,
  parseSizeDimensions,
  ratioValue,
} from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { orderedOutput } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import { pickModelParameters } from '#renderer/canvas/node-kit/generation/settings/model-controls'
import type { ImageSettings } from './image-settings.ts'

/** The settings as a newly chosen model can take them, as near as possible to what they were. */
export function fitSettings(settings: ImageSettings, model: ImageModel): ImageSettings {
  const { formats = [], quality = [], inputFidelity = [], optimizePromptModes = [] } = model
  // An unlisted value turns into an empty text, which leaves the choice to the model.
  const listed = <T extends string>(value: T, values: readonly string[]) =>
    values.includes(value) ? value : ''
  // Format alone falls back to the first listed value: 'webp' becomes 'png' if only 'png' is
  // listed. With a maximum of 4, a count of 9 becomes 4 and a count of 0 becomes 1.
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

/** Tiers are matched by what the picture would have measured, ratios by their shape. */
function fitSize({ size, ratio }: ImageSettings, model: ImageModel) {
  const [width, height] = parseSizeDimensions(size.toLowerCase()) ?? []
  const hasTiers = model.imageSizes?.some(value => /^\d+(\.\d+)?K$/i.test(value))
  // Only a size in pixels that this model doesn't offer, while it does list tiers, is matched by
  // its measure: "2048X2048" becomes 2K at 1:1.
  const picture = width && height && hasTiers && !isSizeOffered(model, size) ? { width, height } : undefined
  if (picture) return orderedOutput(model, { picture, result: 'replaces' })
  // The ratio stands in as a picture of height 1; without a usable ratio its width is 0.
  return orderedOutput(model, { size, ratio, picture: { width: ratioValue(ratio) ?? 0, height: 1 } })
}

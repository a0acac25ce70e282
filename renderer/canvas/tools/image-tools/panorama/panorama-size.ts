import type { ImageModel } from '#contracts/models/media-models'
import { parseSizeDimensions, sizeMultiple } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import type { PanoramaMode } from '#renderer/canvas/tools/image-stages/panorama-view'
import { isSizeAllowed } from '#renderer/generation'

/** How many times wider than high. */
export const panoramaWidths = { sphere: 2, cylinder: 4 }

/** What to ask a model for, the wished size if one is given; nothing where it can't make such a picture. */
export function panoramaSizeForModel(model: ImageModel, mode: PanoramaMode, wished?: string) {
  const { maxReferences = 0, imageSizes = [], imageRatios = [], customSize, sizeRule } = model
  if (maxReferences < 1) return
  const times = panoramaWidths[mode]
  const ratio = `${times}:1`

  function exact(size: string) {
    const [width, height = 0] = parseSizeDimensions(size) ?? []
    const offered = imageSizes.includes(size) || (customSize && isSizeAllowed(sizeRule, size))
    return offered && width === height * times ? { size, ratio: '' } : undefined
  }
  const named = (size: string) =>
    imageSizes.includes(size) && !parseSizeDimensions(size) && imageRatios.includes(ratio)
      ? { size, ratio }
      : undefined

  if (wished) return exact(wished) ?? named(wished)
  const multiple = sizeMultiple(model)
  const least = Math.ceil(Math.sqrt((sizeRule?.minPixels ?? 0) / times) / multiple) * multiple
  return [...imageSizes.map(exact), ...imageSizes.map(named), exact(`${least * times}x${least}`)].find(
    Boolean,
  )
}

import type { ImageModel } from '#contracts/models/media-models'
import { leadingNumber, startingSize } from '#contracts/models/model-defaults'
import type { Size } from '#renderer/canvas/core/graph/box'
import {
  parseSizeDimensions,
  ratioValue,
  sizeMultiple,
  withRatio,
  type OutputChoice,
} from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { isSizeAllowed } from '#renderer/generation'
import { lowestTerms } from '#renderer/models'

const distance = (one: number, other: number) => Math.abs(Math.log(one / other))

/** The first of the values that is in the list; empty where none is. */
export const firstListed = (list: readonly string[] | undefined, ...values: unknown[]) =>
  (values.find(value => list?.includes(value as string)) as string | undefined) ?? ''

/** The model's ratio that is nearest to a picture's shape; its first one while that isn't known. */
export function nearestRatio({ imageRatios = [] }: ImageModel, picture?: Size) {
  const far = (ratio: string) => distance(ratioValue(ratio)!, picture!.width / picture!.height)
  const shapes = picture ? imageRatios.filter(ratioValue).sort((one, other) => far(one) - far(other)) : []
  return shapes[0] ?? imageRatios[0] ?? ''
}

/** What was wished, as far as the model lists it; else its smallest size, in the picture's own shape. */
export function fittingOutput(
  model: ImageModel,
  wished: Record<string, unknown>,
  picture?: Size,
): OutputChoice {
  const size = firstListed(model.imageSizes, wished.size) || startingSize(model)
  const ratio = firstListed(model.imageRatios, wished.ratio, 'auto') || nearestRatio(model, picture)
  return withRatio(model, { size }, ratio)
}

/** The model's largest output in the shape of a picture, or in the one nearest to it. */
export function matchModelSizeForImage(model: ImageModel, picture: Size): OutputChoice {
  const { imageSizes = [], imageRatios = [] } = model
  const known = [picture.width, picture.height].every(side => Number.isInteger(side) && side > 0)
  const best = known ? (largestOwnSize(model, picture) ?? nearestListedSize(model, picture)) : undefined
  return {
    size: best?.size ?? firstListed(imageSizes, 'auto'),
    ratio: firstListed(imageRatios, best?.ratio, 'auto'),
  }
}

function largestOwnSize(model: ImageModel, { width, height }: Size) {
  const { customSize, sizeRule } = model
  if (!customSize || !sizeRule) return
  const [across, down] = lowestTerms(width, height)
  const { maxPixels, maxEdge = Infinity } = sizeRule
  const most = Math.min(Math.sqrt(maxPixels / (across * down)), maxEdge / Math.max(across, down))
  const unit = Math.floor(most / sizeMultiple(model)) * sizeMultiple(model)
  const size = `${across * unit}x${down * unit}`
  return isSizeAllowed(sizeRule, size) ? { size, ratio: `${across}:${down}` } : undefined
}

function nearestListedSize({ imageSizes = [], imageRatios = [], sizes = [] }: ImageModel, picture: Size) {
  const candidates = imageSizes.flatMap(size => {
    const sides = parseSizeDimensions(size)
    if (sides) return { size, ratio: lowestTerms(...sides).join(':'), area: sides[0] * sides[1] }
    const own = sizes.find(({ value }) => value === size)?.ratio ?? ''
    const tier = leadingNumber(size)
    const area = Number.isFinite(tier) ? tier ** 2 * 1e6 : 0
    return (ratioValue(own) ? [own] : imageRatios.filter(ratioValue)).map(ratio => ({ size, ratio, area }))
  })
  const far = ({ ratio }: OutputChoice) => distance(ratioValue(ratio)!, picture.width / picture.height)
  return candidates.sort((one, other) => far(one) - far(other) || other.area - one.area)[0]
}

import type { ImageModel } from '#contracts/models/media-models'
import { leadingNumber, ratioForSize, startingSize } from '#contracts/models/model-defaults'
import type { Size } from '#renderer/canvas/core/graph/box'
import { isSizeAllowed } from '#renderer/generation'
import { lowestTerms } from '#renderer/models'
import {
  isSizeOffered,
  parseSizeDimensions,
  ratioValue,
  sizeMultiple,
  withChoice,
  type OutputChoice,
} from './image-sizes.ts'
import { bend, nearestRatio } from './nearest-ratio.ts'

export type OutputWish = Partial<OutputChoice> & {
  /** The picture that the order starts from. */
  picture?: Size
  /**
   * What the result is to that picture. One that takes its place is as large, one that improves it as large as the
   * model can make it, and both have its very shape. Else it is a new picture: small, and of the nearest listed ratio.
   */
  result?: 'replaces' | 'improves'
}

/**
 * In which size and ratio a picture is ordered, wherever that is decided. What was chosen holds where the model offers
 * it, and a size says more than a ratio.
 */
export function orderedOutput(model: ImageModel, wish: OutputWish): OutputChoice {
  const { size = '', ratio = '', result } = wish
  const picture = [wish.picture?.width, wish.picture?.height].every(side => side! > 0)
    ? wish.picture
    : undefined
  const chosen = {
    size: isSizeOffered(model, size) ? size : '',
    ratio: model.imageRatios?.includes(ratio) ? ratio : '',
  }
  const shaped = result && (picture ? outputLike(model, picture, result) : automatic(model))
  const usual =
    shaped ?? newOutput(model, chosen.ratio || (picture && nearestRatio(model.imageRatios, picture)))
  return withChoice(model, usual, chosen)
}

function newOutput(model: ImageModel, ratio = ''): OutputChoice {
  const size = startingSize(model, ratio)
  return { size, ratio: ratioForSize(model, size, ratio) }
}

/** The service is told to follow the picture itself. */
const automatic = ({ imageSizes, imageRatios }: ImageModel) =>
  imageSizes?.includes('auto')
    ? { size: 'auto', ratio: imageRatios?.includes('auto') ? 'auto' : '' }
    : undefined

/** How many pixels a size has, as far as it says: "auto" has endless ones. */
export function pixelsOf(size: string) {
  const sides = parseSizeDimensions(size)
  return sides ? sides[0] * sides[1] : (leadingNumber(size) * 1024) ** 2
}

const shapeOf = ({ width, height }: Size) => width / height

type Candidate = OutputChoice & { shape: number; area: number }

/** Nobody sees that a picture was bent by less. */
const UNSEEN = 0.005

function outputLike(model: ImageModel, picture: Size, result: 'replaces' | 'improves') {
  const area = picture.width * picture.height
  const bent = ({ shape }: Candidate) => {
    const off = bend(shape, shapeOf(picture))
    if (off < UNSEEN) return result === 'improves' && off < 1e-9 ? -1 : 0
    return 1 + Math.round(off * 50)
  }
  /** In place of a picture: none of its detail is to be lost, and no more is to be paid for than that. */
  const cost = (candidate: Candidate) =>
    result === 'improves' || candidate.area < area ? 1 / candidate.area : candidate.area / area - 1e9
  const [best] = [...listedOutputs(model, picture), ...ownOutputs(model, picture)].sort(
    (one, other) => bent(one) - bent(other) || cost(one) - cost(other),
  )
  return best && { size: best.size, ratio: best.ratio }
}

/** A tier goes with each ratio, and with "auto", which takes the picture's shape. */
function listedOutputs(model: ImageModel, picture: Size) {
  const { imageSizes = [], imageRatios = [], sizes = [], unpricedSizes = [] } = model
  const exact = imageRatios.filter(ratioValue)
  return imageSizes.flatMap((size): Candidate[] => {
    if (unpricedSizes.includes(size)) return []
    const sides = parseSizeDimensions(size)
    const own = sizes.find(({ value }) => value === size)?.ratio ?? ''
    if (sides) return [pixelOutput(size, { width: sides[0], height: sides[1] }, imageRatios)]
    const area = pixelsOf(size)
    if (!Number.isFinite(area)) return []
    const ratios = ratioValue(own) ? [own] : [...exact, ...imageRatios.filter(ratio => ratio === 'auto')]
    return ratios.map(ratio => ({ size, ratio, area, shape: ratioValue(ratio) ?? shapeOf(picture) }))
  })
}

const pixelOutput = (size: string, { width, height }: Size, imageRatios: string[]): Candidate => ({
  size,
  ratio: [lowestTerms(width, height).join(':'), 'auto'].find(ratio => imageRatios.includes(ratio)) ?? '',
  shape: width / height,
  area: width * height,
})

/** The sizes that a model takes beside its own ones, in the picture's shape as far as its rule allows that. */
function ownOutputs(model: ImageModel, picture: Size) {
  const { customSize, sizeRule, imageRatios = [] } = model
  if (!customSize || !sizeRule) return []
  const { minRatio, maxRatio, maxPixels, maxEdge = Infinity } = sizeRule
  const shape = Math.min(maxRatio, Math.max(minRatio, shapeOf(picture)))
  const step = sizeMultiple(model)
  const widest = Math.min(maxEdge, Math.sqrt(maxPixels * maxRatio))
  const found: Candidate[] = []
  for (let width = step; width <= widest; width += step)
    for (const round of [Math.floor, Math.ceil]) {
      const height = round(width / shape / step) * step
      const size = `${width}x${height}`
      if (isSizeAllowed(sizeRule, size)) found.push(pixelOutput(size, { width, height }, imageRatios))
    }
  return found
}

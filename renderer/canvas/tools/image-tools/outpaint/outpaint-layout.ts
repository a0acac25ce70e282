import { failure } from '#contracts/errors'
import type { ImageModel, MediaModel } from '#contracts/models/media-models'
import type { Size } from '#renderer/canvas/core/graph/box'
import { isSizeOffered, parseSizeDimensions } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { orderedOutput } from '#renderer/canvas/node-kit/generation/models/ordered-output'
import { assertLocalImageSize } from '#renderer/canvas/node-kit/media/image-limits'
import { imageModels } from '#renderer/canvas/tools/image-tools/image-models'
import { lowestTerms } from '#renderer/models'

/** How far each side grows, in percent of the picture. */
export type OutpaintSides = { left: number; right: number; top: number; bottom: number }

export type OutpaintSettings = OutpaintSides & {
  /** "free", or the shape of the whole, such as "16:9". */
  ratio: string
  /** With a ratio: where the picture lies in the spare room, from 0 to 1. */
  anchorX: number
  anchorY: number
}

/** The larger picture, and where the source lies in it. */
export type OutpaintLayout = Size & { left: number; top: number; sourceWidth: number; sourceHeight: number }

export const MOST_EXTENSION = 400
/** What one request can carry. */
const MOST_UPLOAD = 200 * 1024 * 1024

const outpaintLimitError = () => failure('扩展画布不符合当前模型限制，请调整扩展范围或更换模型')

/** Its sides are multiples of the number. */
export function computeOutpaintLayout(
  source: Size,
  settings: OutpaintSettings,
  multiple = 1,
): OutpaintLayout {
  assertLocalImageSize(source.width, source.height)
  const { left, right, top, bottom, ratio, anchorX, anchorY } = settings
  const within = (values: number[], most: number) => values.every(value => value >= 0 && value <= most)
  if (!within([left, right, top, bottom], MOST_EXTENSION) || !within([anchorX, anchorY], 1))
    throw outpaintLimitError()
  const placed = (ratio === 'free' ? growFreely : growToRatio)(source, settings, multiple)
  const layout = { ...placed, sourceWidth: source.width, sourceHeight: source.height }
  assertOutpaintLayout(layout)
  return layout
}

const roundUp = (value: number, multiple: number) => Math.ceil(value / multiple) * multiple

function growFreely(source: Size, { left, right, top, bottom }: OutpaintSettings, multiple: number) {
  if (!(left + right + top + bottom)) throw outpaintLimitError()
  /** What rounding adds goes behind the picture, unless only its front grows. */
  function along(length: number, before: number, after: number) {
    const offset = Math.round((length * before) / 100)
    const whole = roundUp(length + offset + Math.round((length * after) / 100), multiple)
    return [whole, before && !after ? whole - length : offset] as const
  }
  const [[width, x], [height, y]] = [along(source.width, left, right), along(source.height, top, bottom)]
  return { width, height, left: x, top: y }
}

function growToRatio(source: Size, settings: OutpaintSettings, multiple: number) {
  const { left, right, top, bottom, ratio, anchorX, anchorY } = settings
  const [, first, second] = /^(\d+):(\d+)$/.exec(ratio)?.map(Number) ?? []
  if (!first || !second || !Number.isSafeInteger(first * second)) throw outpaintLimitError()
  const [across, down] = lowestTerms(first, second)
  const least = Math.max(
    (source.width * (100 + left + right)) / 100 / across,
    (source.height * (100 + top + bottom)) / 100 / down,
  )
  const unit = roundUp(least, multiple) // the terms share no factor, so no smaller step suits both
  const [width, height] = [across * unit, down * unit]
  return {
    width,
    height,
    left: Math.round((width - source.width) * anchorX),
    top: Math.round((height - source.height) * anchorY),
  }
}

function assertOutpaintLayout({ width, height, left, top, sourceWidth, sourceHeight }: OutpaintLayout) {
  assertLocalImageSize(width, height)
  assertLocalImageSize(sourceWidth, sourceHeight)
  const inside =
    [left, top].every(offset => Number.isSafeInteger(offset) && offset >= 0) &&
    left + sourceWidth <= width &&
    top + sourceHeight <= height
  if (!inside || width * height <= sourceWidth * sourceHeight) throw outpaintLimitError()
}

function supportsMaskOutpaint(model: ImageModel) {
  const { supportsEdit, regionEdit, maxReferences = 0, formats, imageSizes = [] } = model
  const { mimes, maxBytes = 0 } = model.referenceInputs?.image ?? {}
  const edits = supportsEdit && regionEdit === 'mask' && maxReferences >= 1 && formats?.includes('png')
  const takesPng = mimes?.includes('image/png') && maxBytes > 0 && maxBytes < Infinity
  const takesPixels = (model.customSize && model.sizeRule) || imageSizes.some(parseSizeDimensions)
  return Boolean(edits && takesPng && takesPixels)
}

export const outpaintModels = (models: readonly MediaModel[]) =>
  imageModels(models).filter(supportsMaskOutpaint)

/**
 * The size to order. One that the model can't make is ordered in another of the same shape, as phone photographs are: the
 * result still has the layout's size, and the source its own pixels.
 */
export function outpaintSizeForModel(model: ImageModel, layout: OutpaintLayout) {
  assertOutpaintLayout(layout)
  if (!supportsMaskOutpaint(model)) throw outpaintLimitError()
  const exact = `${layout.width}x${layout.height}`
  if (takes(model, exact, layout)) return exact
  const { size } = orderedOutput(model, { picture: layout, result: 'replaces' })
  if (!takes(model, size, layout)) throw outpaintLimitError()
  return size
}

/** How much a model's answer may be bent back. */
const MOST_BENT = 0.01

/** The larger picture is the model's reference too, and must suit it as one. */
function takes(model: ImageModel, size: string, layout: Size) {
  const [width, height] = parseSizeDimensions(size) ?? [0, 0]
  const limits = model.referenceInputs?.image ?? {}
  const between = (value: number, least = 0, most = Infinity) => value >= least && value <= most
  return (
    isSizeOffered(model, size) &&
    Math.abs((width / height) * (layout.height / layout.width) - 1) < MOST_BENT &&
    [width, height].every(edge => between(edge, limits.minEdge, limits.maxEdge)) &&
    between(width * height, limits.minPixels, limits.maxPixels) &&
    between(width / height, limits.minRatio, limits.maxRatio)
  )
}

/** For files that go out as they are, and in no smaller copy. */
export function assertOutpaintUploadFits(model: ImageModel, imageBytes: number, maskBytes: number) {
  const { maxBytes = 0, exclusiveMaxBytes } = model.referenceInputs?.image ?? {}
  const most = Number.isFinite(maxBytes) ? maxBytes - (exclusiveMaxBytes ? 1 : 0) : 0
  const each = [imageBytes, maskBytes].every(
    bytes => Number.isSafeInteger(bytes) && bytes > 0 && bytes <= most,
  )
  const inBase64 = (Math.ceil(imageBytes / 3) + Math.ceil(maskBytes / 3)) * 4
  if (!each || inBase64 + 65_536 > MOST_UPLOAD)
    throw failure('扩图文件超过当前模型限制，请减少扩展范围或更换模型')
}

/** Reads the head of a PNG: its size, and for a mask that it has an alpha channel of eight bits. */
export function assertOutpaintPng(bytes: Uint8Array, { width, height }: Size, isMask = false) {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const fits =
    bytes.length >= 33 &&
    bytes.subarray(0, 8).join() === '137,80,78,71,13,10,26,10' &&
    String.fromCharCode(...bytes.subarray(12, 16)) === 'IHDR' &&
    view.getUint32(16) === width &&
    view.getUint32(20) === height &&
    (!isMask || (bytes[24] === 8 && bytes[25] === 6 && bytes[28] === 0))
  if (!fits) throw failure('扩图画布或蒙版无效，请重新准备')
}

import { failure } from '#contracts/errors'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { Box, Size } from '#renderer/canvas/core/graph/box'

/** What the page draws by itself; more than that takes too much memory. */
const MOST_EDGE = 8192
const MOST_PIXELS = 36_000_000

export const fitsLocalLimits = (width: number, height: number) =>
  [width, height].every(side => Number.isSafeInteger(side) && side >= 1 && side <= MOST_EDGE) &&
  width * height <= MOST_PIXELS

export function assertLocalImageSize(width: number, height: number) {
  if (!fitsLocalLimits(width, height)) throw failure('本地图片处理支持最长边8192像素、最多3600万像素')
}

/** Whether a part of an image can be cut out as it is: whole pixels, all of them inside. */
export const isValidCropRect = ({ x, y, width, height }: Box, image: Size) =>
  [x, y, width, height].every(Number.isSafeInteger) &&
  Math.min(x, y) >= 0 &&
  Math.min(width, height) > 0 &&
  x + width <= image.width &&
  y + height <= image.height

/** The largest part of an image with that width for each pixel of height, from its middle; all of it for 0. */
export function centeredImageCropRect(image: Size, ratio: number): Box {
  const width = ratio > 0 ? Math.min(image.width, Math.round(image.height * ratio)) : image.width
  const height = ratio > 0 ? Math.min(image.height, Math.round(image.width / ratio)) : image.height
  return {
    x: Math.floor((image.width - width) / 2),
    y: Math.floor((image.height - height) / 2),
    width: Math.max(1, width),
    height: Math.max(1, height),
  }
}

/** The pixel of an image that is shown in `shown`, on the screen, under the pointer; the nearest one outside of it. */
export function pointerToImagePixel(pointer: CanvasPoint, shown: Box, image: Size): CanvasPoint {
  const along = (at: number, start: number, length: number, pixels: number) =>
    Math.min(pixels, Math.max(0, Math.round(((at - start) / length) * pixels)))
  return {
    x: along(pointer.x, shown.x, shown.width, image.width),
    y: along(pointer.y, shown.y, shown.height, image.height),
  }
}

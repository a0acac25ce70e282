import { clamp } from '@vueuse/core'
import { failure } from '#contracts/errors'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { Box, BoxHandle, Size } from '#renderer/canvas/core/graph/box'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { createSurface, encodeSurface } from '#renderer/canvas/tools/drawing-surface'
import { assertLocalImageSize, isValidCropRect } from '#renderer/canvas/node-kit/media/image-limits'

/** A part of a picture, mirrored first and then turned clockwise by quarters. Without a crop, all of it. */
export type ImageGeometry = { crop?: Box; turns?: number; flipX?: boolean; flipY?: boolean }

export const wholePicture = ({ width, height }: Size): Box => ({ x: 0, y: 0, width, height })

export function geometrySize(image: Size, { crop = wholePicture(image), turns = 0 }: ImageGeometry): Size {
  return turns % 2 ? { width: crop.height, height: crop.width } : { width: crop.width, height: crop.height }
}

/** A new surface with the result. */
export function renderImageGeometry(image: ImageBitmap, geometry: ImageGeometry, alpha: boolean) {
  const { crop = wholePicture(image), turns = 0, flipX, flipY } = geometry
  if (!isValidCropRect(crop, image)) throw failure('请设置有效裁剪范围')
  const { width, height } = geometrySize(image, geometry)
  assertLocalImageSize(width, height)
  const surface = createSurface({ width, height }, undefined, alpha)
  // whole numbers in place of a sine, so that every pixel lands on one
  const [cos, sin] = [
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1],
  ][turns % 4] as [number, number]
  surface.translate(width / 2, height / 2)
  surface.transform(cos, sin, -sin, cos, 0, 0)
  surface.scale(flipX ? -1 : 1, flipY ? -1 : 1)
  surface.imageSmoothingEnabled = false
  const { x, y, width: across, height: down } = crop
  surface.drawImage(image, x, y, across, down, -across / 2, -down / 2, across, down)
  return surface
}

export const renderImagePng = async (image: ImageBitmap, geometry: ImageGeometry, { mimeType }: MediaValue) =>
  encodeSurface(renderImageGeometry(image, geometry, hasAlpha(mimeType)), '图片处理失败')

export const hasAlpha = (mimeType: string) => mimeType !== 'image/jpeg'

/** The crop from an anchor towards the pointer. With a ratio it covers the drag, as far as the picture has room. */
export function cropRectFromDrag(anchor: CanvasPoint, pointer: CanvasPoint, image: Size, ratio = 0): Box {
  const [leftwards, upwards] = [pointer.x < anchor.x, pointer.y < anchor.y]
  const room = {
    x: leftwards ? anchor.x : image.width - anchor.x,
    y: upwards ? anchor.y : image.height - anchor.y,
  }
  const drawn = {
    x: Math.max(1, Math.abs(pointer.x - anchor.x)),
    y: Math.max(1, Math.abs(pointer.y - anchor.y)),
  }
  const across = ratio
    ? Math.min(Math.max(drawn.x, drawn.y * ratio), room.x, room.y * ratio)
    : Math.min(drawn.x, room.x)
  const down = ratio ? across / ratio : Math.min(drawn.y, room.y)
  const [width, height] = [Math.max(1, Math.round(across)), Math.max(1, Math.round(down))]
  return {
    x: leftwards ? Math.max(0, anchor.x - width) : Math.min(anchor.x, image.width - width),
    y: upwards ? Math.max(0, anchor.y - height) : Math.min(anchor.y, image.height - height),
    width,
    height,
  }
}

/** The crop when one of its handles is at the pointer. A side that is dragged with a ratio keeps its middle. */
export function resizeCrop(
  start: Box,
  handle: BoxHandle,
  pointer: CanvasPoint,
  image: Size,
  ratio: number,
): Box {
  const [right, bottom] = [start.x + start.width, start.y + start.height]
  const anchor = { x: handle.includes('w') ? right : start.x, y: handle.includes('n') ? bottom : start.y }
  if (handle.length === 2) return cropRectFromDrag(anchor, pointer, image, ratio)

  if (handle === 'n' || handle === 's') {
    const drawn = Math.max(1, handle === 'n' ? bottom - pointer.y : pointer.y - start.y)
    const width = ratio ? Math.min(image.width, drawn * ratio) : start.width
    const height = ratio ? width / ratio : drawn
    const y = handle === 'n' ? bottom - height : start.y
    return clampCrop({ x: start.x + (start.width - width) / 2, y, width, height }, image)
  }
  const drawn = Math.max(1, handle === 'w' ? right - pointer.x : pointer.x - start.x)
  const height = ratio ? Math.min(image.height, drawn / ratio) : start.height
  const width = ratio ? height * ratio : drawn
  const x = handle === 'w' ? right - width : start.x
  return clampCrop({ x, y: start.y + (start.height - height) / 2, width, height }, image)
}

/** In whole pixels, and pushed into the picture. */
export function clampCrop(crop: Box, image: Size): Box {
  const width = clamp(Math.round(crop.width), 1, image.width)
  const height = clamp(Math.round(crop.height), 1, image.height)
  return {
    x: clamp(Math.round(crop.x), 0, image.width - width),
    y: clamp(Math.round(crop.y), 0, image.height - height),
    width,
    height,
  }
}

/** A region that is given in fractions of the picture. */
export const regionInPixels = ({ x, y, width, height }: Box, image: Size) =>
  clampCrop(
    { x: x * image.width, y: y * image.height, width: width * image.width, height: height * image.height },
    image,
  )

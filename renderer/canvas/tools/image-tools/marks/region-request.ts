import { failure } from '#contracts/errors'
import type { Size } from '#renderer/canvas/core/graph/box'
import type { MediaValue } from '#renderer/canvas/core/ports/typed-values'
import { parseSizeDimensions } from '#renderer/canvas/node-kit/generation/models/image-sizes'
import { createSurface, encodeSurface, releaseSurface } from '#renderer/canvas/tools/drawing-surface'
import { readDataUrl } from '#renderer/files'
import type { ImageRequest } from '#renderer/generation'
import { markedBoxes, type Marks, type RegionKind } from './marks.ts'
import { paintAll } from './paint-marks.ts'

/**
 * What an order has that paints a region of a picture anew. A mask has the size that is ordered, and so has the copy of
 * the picture that goes with it: the model then answers pixel for pixel.
 */
export async function regionRequest(
  { url: path, mimeType }: MediaValue,
  marks: Marks,
  region: RegionKind | null | undefined,
  ordered: string,
): Promise<Pick<ImageRequest, 'images' | 'edit'>> {
  if (region === 'annotation') {
    const annotations = markedBoxes(marks)
    if (!annotations.length) throw failure('请先框选需要修改的区域')
    return { images: [{ path, mimeType }], edit: { annotations } }
  }
  const size = sizeOf(ordered) ?? smallEnough(marks.size)
  return { images: [{ path, mimeType, size }], edit: { mask: await maskOf(marks, size) } }
}

export function sizeOf(ordered: string): Size | undefined {
  const [width, height] = parseSizeDimensions(ordered) ?? []
  return width && height ? { width, height } : undefined
}

/** A mask that was stored in another size than is ordered. */
export async function resizeMask(mask: Blob, { width, height }: Size) {
  const image = await createImageBitmap(mask)
  const surface = createSurface({ width, height })
  surface.imageSmoothingEnabled = false
  surface.drawImage(image, 0, 0, width, height)
  image.close()
  return encodeSurface(surface)
}

/** What a PNG of a photograph may have, so that models still take the file. */
const MOST_PIXELS = 8_000_000

function smallEnough({ width, height }: Size) {
  const scale = Math.min(1, Math.sqrt(MOST_PIXELS / (width * height)))
  return { width: Math.round(width * scale), height: Math.round(height * scale) }
}

/** By the strokes that it was made of: prices are asked for again and again while they stay. */
const masks = new WeakMap<object, { size: string; mask: Promise<string> }>()

function maskOf(marks: Marks, size: Size) {
  const strokes = marks.strokes.value
  const key = `${size.width}x${size.height}`
  const known = masks.get(strokes)
  if (known?.size === key) return known.mask
  const mask = paintMask(marks, size)
  masks.set(strokes, { size: key, mask })
  return mask
}

/** Clear where it was painted, and black elsewhere. */
async function paintMask(marks: Marks, size: Size) {
  const surface = paintAll(marks, '无法创建蒙版画布', size)
  surface.globalCompositeOperation = 'source-out'
  surface.fillStyle = '#000000'
  surface.fillRect(0, 0, size.width, size.height)
  const { painted, kept } = scanAlpha(surface)
  if (painted && kept) return readDataUrl(await encodeSurface(surface))
  releaseSurface(surface)
  throw failure(painted ? '不要涂满整张图片，保留涂抹以外的内容' : '请先涂抹需要重绘的区域')
}

/** How many rows are read at a time, until both kinds of pixels have been seen. */
const STRIP = 256

function scanAlpha(surface: CanvasRenderingContext2D) {
  const { width, height } = surface.canvas
  let [painted, kept] = [false, false]
  for (let y = 0; y < height && !(painted && kept); y += STRIP) {
    const { data } = surface.getImageData(0, y, width, Math.min(STRIP, height - y))
    for (let at = 3; at < data.length; at += 4) {
      painted ||= data[at] === 0
      kept ||= data[at] === 255
    }
  }
  return { painted, kept }
}

import { failure } from '#contracts/errors'
import {
  createSurface,
  encodeSurface,
  releaseSurface,
} from '#renderer/canvas/tools/image-tools/drawing-surface'
import { readDataUrl } from '#renderer/files'
import { markedBoxes, type ImageMarkStroke, type Marks, type RegionKind } from './marks.ts'

export const LINE_HEIGHT = 1.25

export function paintStroke(
  surface: CanvasRenderingContext2D,
  { tool, color, size, points, text = '' }: ImageMarkStroke,
) {
  const [from, to = from] = points
  if (!from || !to) return
  const isPath = tool === 'brush' || tool === 'eraser'
  surface.globalCompositeOperation = tool === 'eraser' ? 'destination-out' : 'source-over'
  surface.fillStyle = surface.strokeStyle = color
  surface.lineWidth = size
  surface.lineCap = isPath ? 'round' : 'butt'
  surface.lineJoin = isPath ? 'round' : 'miter'
  surface.beginPath()
  const [across, down] = [to.x - from.x, to.y - from.y]

  if (tool === 'text') {
    Object.assign(surface, { font: `${size}px sans-serif`, textBaseline: 'top', direction: 'ltr' })
    text
      .split('\n')
      .forEach((line, index) => surface.fillText(line, from.x, from.y + index * size * LINE_HEIGHT))
  } else if (tool === 'rectangle') surface.strokeRect(from.x, from.y, across, down)
  else if (tool === 'circle') {
    const radius = Math.min(Math.abs(across), Math.abs(down)) / 2
    surface.arc(
      from.x + Math.sign(across) * radius,
      from.y + Math.sign(down) * radius,
      radius,
      0,
      2 * Math.PI,
    )
    surface.stroke()
  } else {
    surface.arc(from.x, from.y, size / 2, 0, 2 * Math.PI)
    surface.fill()
    surface.beginPath()
    for (const { x, y } of points) surface.lineTo(x, y)
    surface.stroke()
  }
}

function paintAll({ size, strokes }: Marks, failed: string) {
  const surface = createSurface(size, failed)
  for (const stroke of strokes.value) paintStroke(surface, stroke)
  return surface
}

/** The picture with the marks on it, as a PNG. */
export function markedPicture(marks: Marks, image: ImageBitmap) {
  const surface = paintAll(marks, '无法创建绘画画布')
  surface.globalCompositeOperation = 'destination-over'
  surface.drawImage(image, 0, 0)
  return encodeSurface(surface)
}

/** The region of an order: boxes, or a mask that is clear where it was painted and black elsewhere. */
export async function buildEdit(marks: Marks, region: RegionKind | null | undefined) {
  if (region === 'annotation') {
    const annotations = markedBoxes(marks)
    if (!annotations.length) throw failure('请先框选需要修改的区域')
    return { annotations }
  }
  const surface = paintAll(marks, '无法创建蒙版画布')
  surface.globalCompositeOperation = 'source-out'
  surface.fillStyle = '#000000'
  surface.fillRect(0, 0, marks.size.width, marks.size.height)
  const { painted, kept } = scanAlpha(surface)
  if (painted && kept) return { mask: await readDataUrl(await encodeSurface(surface)) }
  releaseSurface(surface)
  throw failure(painted ? '不要涂满整张图片，保留涂抹以外的内容' : '请先涂抹需要重绘的区域')
}

/** So many rows are read at a time, until both kinds of pixels have been seen. */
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

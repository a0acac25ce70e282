import { placeInOrder } from '#contracts/media/picture-place'
import type { Size } from '#renderer/canvas/core/graph/box'
import { createSurface, encodeSurface } from '#renderer/canvas/tools/drawing-surface'
import type { ImageMarkStroke, MarkMode, Marks } from './marks.ts'

export const LINE_HEIGHT = 1.25

/** Which way a line runs, as in the field: an Arabic one ends at its left. */
const FIRST_LETTER_DECIDES = '\u2068'

const fontOf = (size: number) => `${size}px sans-serif`

/**
 * A text that would reach over the picture's edge begins as much earlier, and one for which the whole picture has no
 * room is written smaller.
 */
export function keepTextInside(stroke: ImageMarkStroke, picture: Size): ImageMarkStroke {
  const { tool, size, points, text = '' } = stroke
  if (tool !== 'text') return stroke
  const surface = createSurface({ width: 1, height: 1 }, '无法创建绘画画布')
  surface.font = fontOf(size)
  const lines = text.split('\n')
  const width = Math.max(...lines.map(line => surface.measureText(line).width))
  const height = lines.length * size * LINE_HEIGHT
  const scale = Math.min(1, picture.width / width, picture.height / height)
  const { x, y } = points[0]!
  const start = {
    x: Math.min(x, picture.width - width * scale),
    y: Math.min(y, picture.height - height * scale),
  }
  return { ...stroke, size: size * scale, points: [start] }
}

/** In a repaint, a rectangle means all that lies in it. */
export function paintStroke(
  surface: CanvasRenderingContext2D,
  { tool, color, size, points, text = '' }: ImageMarkStroke,
  mode: MarkMode,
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
    Object.assign(surface, { font: fontOf(size), textBaseline: 'top', direction: 'ltr' })
    text
      .split('\n')
      .forEach((line, index) =>
        surface.fillText(FIRST_LETTER_DECIDES + line, from.x, from.y + index * size * LINE_HEIGHT),
      )
  } else if (tool === 'rectangle') {
    if (mode === 'inpaint') surface.fillRect(from.x, from.y, across, down)
    else surface.strokeRect(from.x, from.y, across, down)
  } else if (tool === 'circle') {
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

/** All marks on a new surface, which may have another size than the picture. */
export function paintAll({ mode, size, strokes }: Marks, failed: string, whole = size) {
  const surface = createSurface(whole, failed)
  const { x, y, width, height } = placeInOrder(size, whole)
  surface.setTransform(width / size.width, 0, 0, height / size.height, x, y)
  for (const stroke of strokes.value) paintStroke(surface, stroke, mode)
  surface.resetTransform()
  return surface
}

/** The picture with the marks on it, as a PNG. */
export function markedPicture(marks: Marks, image: ImageBitmap) {
  const surface = paintAll(marks, '无法创建绘画画布')
  surface.globalCompositeOperation = 'destination-over'
  surface.drawImage(image, 0, 0)
  return encodeSurface(surface)
}

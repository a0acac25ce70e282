import { failure } from '#contracts/errors'
import type { Size } from '#renderer/canvas/core/graph/box'

/** On one without clear parts, a photograph makes a PNG that is a fifth smaller. */
export function createSurface({ width, height }: Size, failed = '无法创建图片画布', alpha = true) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d', { alpha })
  if (!context) throw failure(failed, 500)
  return context
}

/** Large ones hold much memory, and the browser takes its time to notice that they are gone. */
export const releaseSurface = ({ canvas }: CanvasRenderingContext2D) =>
  void Object.assign(canvas, { width: 0, height: 0 })

/** What is on it as a PNG, made without blocking the page. The surface is gone afterwards. */
export async function encodeSurface(surface: CanvasRenderingContext2D, failed = '图片编码失败') {
  try {
    const png = await new Promise<Blob | null>(resolve => surface.canvas.toBlob(resolve, 'image/png'))
    if (!png) throw failure(failed, 500)
    return png
  } finally {
    releaseSurface(surface)
  }
}

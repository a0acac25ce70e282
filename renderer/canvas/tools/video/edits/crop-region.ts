import { clamp } from '@vueuse/core'
import type { CanvasPoint } from '#creative-core/canvas-document'
import type { BoxHandle, Size } from '#renderer/canvas/core/graph/box'
import { normalizeCropRect, type CropRect } from '#renderer/canvas/tools/ffmpeg/video-geometry'

/** A drag as it began, in the frame's pixels. */
export type CropDrag = {
  mode: 'draw' | 'move' | BoxHandle
  from: CanvasPoint
  crop: CropRect
}

/** In the middle, with a fraction of each side. */
export function insetCropRect(frame: Size, fraction: number): CropRect {
  const size = { x: 0, y: 0, width: frame.width * fraction, height: frame.height * fraction }
  const { width, height } = normalizeCropRect(size, frame)
  return normalizeCropRect(
    { x: (frame.width - width) / 2, y: (frame.height - height) / 2, width, height },
    frame,
  )
}

/** The selection once the pointer has come to a point. */
export function dragCropRegion({ mode, from, crop }: CropDrag, to: CanvasPoint, frame: Size): CropRect {
  if (mode === 'move') return nudgeCropRegion(crop, { x: to.x - from.x, y: to.y - from.y }, frame)
  const edges = (axis: 'x' | 'y', side: keyof Size, [lower, upper]: string) => {
    const [low, high, moved] = [crop[axis], crop[axis] + crop[side], to[axis] - from[axis]]
    if (mode === 'draw')
      return [from[axis], clamp(to[axis], 0, frame[side])].sort((one, other) => one - other)
    // even before the length is taken, or the edge that isn't held would move too
    if (mode.includes(lower!)) return [2 * Math.floor(clamp(low + moved, 0, high - 2) / 2), high]
    return [low, mode.includes(upper!) ? clamp(high + moved, low + 2, frame[side]) : high]
  }
  const [x = 0, right = 0] = edges('x', 'width', 'we')
  const [y = 0, bottom = 0] = edges('y', 'height', 'ns')
  return normalizeCropRect({ x, y, width: right - x, height: bottom - y }, frame)
}

export const nudgeCropRegion = (crop: CropRect, by: CanvasPoint, frame: Size) =>
  normalizeCropRect({ ...crop, x: crop.x + by.x, y: crop.y + by.y }, frame)

import { failure } from '#contracts/errors'
import type { Box, Size } from '#renderer/canvas/core/graph/box'
import type { ProbeStream } from './probe.ts'

/** A picture as it is shown, after turning: its stored pixels, and how much wider than high each of them is. */
export type VideoDisplayGeometry = Size & {
  sarNumerator: number
  sarDenominator: number
  displayRatio: number
}

/** In the pixels of that geometry. Encoders want all four to be even. */
export type CropRect = Box

export function videoDisplayGeometry(stream: ProbeStream): VideoDisplayGeometry {
  if (![stream.width, stream.height].every(side => Number.isSafeInteger(side) && side! >= 2))
    throw failure('无法读取有效的视频尺寸')
  const turns = quarterTurns(stream)
  if (!(Math.abs(turns - Math.round(turns)) <= 0.00001)) throw failure('当前裁剪暂不支持此旋转角度，请先转码')
  return turnedGeometry(stream)
}

/** How large a player shows any picture. */
export function displaySize(stream: ProbeStream): Size {
  const whole = turnedGeometry(stream)
  return displayedPart(whole, whole)
}

/** How large a player shows so many stored pixels of a picture. */
export function displayedPart(
  { width, height }: Size,
  { sarNumerator, sarDenominator }: VideoDisplayGeometry,
): Size {
  return { width: Math.round((width * sarNumerator) / sarDenominator), height }
}

/** The nearest rectangle that can be cut out: shrunk to the frame first, then moved into it. */
export function normalizeCropRect(rect: CropRect, frame: Size): CropRect {
  const even = (value: number, least: number, most: number) =>
    Math.max(least, Math.floor(Math.min(value, most) / 2) * 2)
  const width = even(rect.width, 2, frame.width)
  const height = even(rect.height, 2, frame.height)
  return { x: even(rect.x, 0, frame.width - width), y: even(rect.y, 0, frame.height - height), width, height }
}

export function isValidCrop(rect: CropRect, frame: Size) {
  const normal = normalizeCropRect(rect, frame)
  return (['x', 'y', 'width', 'height'] as const).every(side => rect[side] === normal[side])
}

function quarterTurns({ side_data_list, tags }: ProbeStream) {
  const noted = side_data_list?.find(({ rotation }) => rotation !== undefined)?.rotation
  return Number(noted ?? tags?.rotate ?? 0) / 90
}

function turnedGeometry(stream: ProbeStream): VideoDisplayGeometry {
  const told = (stream.sample_aspect_ratio ?? '').split(':').map(Number)
  const known = told.length === 2 && told.every(side => Number.isSafeInteger(side) && side > 0)
  const turned = (pair: number[]) => (Math.round(quarterTurns(stream)) % 2 ? pair.toReversed() : pair)
  const [width = 0, height = 0] = turned([stream.width ?? 0, stream.height ?? 0])
  const [sarNumerator = 1, sarDenominator = 1] = turned(known ? told : [])
  const displayRatio = (width * sarNumerator) / sarDenominator / height
  return { width, height, sarNumerator, sarDenominator, displayRatio }
}

import type { Size } from '#renderer/canvas/core/graph/box'
import { frameRate, primaryVideoStream, type Probe } from './probe.ts'
import { displaySize } from './video-geometry.ts'

export const clipEditRatios = ['16:9', '9:16', '1:1', '4:3', '3:4'] as const
export const clipEditResolutions = ['720p', '1080p'] as const

const LONGEST_SIDE = 3840

/** Films come in sides that are rounded: 854 × 480 is meant to be 16:9, and gets no black line to be it. */
export const sameShape = (one: Size, other: Size) =>
  Math.abs((one.width * other.height) / (one.height * other.width) - 1) < 0.01

/** Of the joined film, at the rate that most of its clips have. Its resolution may make it smaller. */
export function clipEditOutputSize(probes: readonly Probe[], ratio: string) {
  const pictures = probes.flatMap(probe => primaryVideoStream(probe) ?? [])
  const rates = pictures.map(picture => frameRate(picture).fps)
  return { ...frameAround(pictures.map(displaySize), ratio), fps: Math.min(60, commonest(rates) ?? 30) }
}

/** The smallest frame of a ratio that holds the largest clip. */
export function frameAround(clips: readonly Size[], ratioText: string): Size {
  const [across = NaN, down = NaN] = ratioText.split(':').map(Number)
  const ratio = across / down >= 0.25 && across / down <= 4 ? across / down : 16 / 9
  const largest = clips.reduce(
    (most, size) => (size.width * size.height > most.width * most.height ? size : most),
    { width: 0, height: 0 },
  )
  const height = Math.max(largest.height, largest.width / ratio) || 1280 / Math.max(1, ratio)
  const exact = { width: height * ratio, height }
  const frame = sameShape(largest, exact) ? largest : exact
  const shrunk = Math.min(1, LONGEST_SIDE / Math.max(frame.width, frame.height))
  // the hair's breadth keeps sides that are even but for rounding errors
  const side = (length: number) => Math.max(2, 2 * Math.ceil((length * shrunk - 0.00000001) / 2))
  return { width: side(frame.width), height: side(frame.height) }
}

/** Brings the shorter side down to the resolution, never up. */
export function scaleClipOutput({ width, height }: Size, resolution: string): Size {
  const factor = Math.min(1, (resolution === '1080p' ? 1080 : 720) / Math.min(width, height))
  const side = (length: number) => Math.max(2, 2 * Math.round((length * factor) / 2))
  return { width: side(width), height: side(height) }
}

/** Of those that are as common, the highest. */
function commonest(rates: number[]) {
  const count = (rate: number) => rates.filter(other => other === rate).length
  return rates.toSorted((one, other) => count(other) - count(one) || other - one)[0]
}

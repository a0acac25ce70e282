import type { Size } from '#renderer/canvas/core/graph/box'
import { bend, nearestRatio } from '#renderer/canvas/node-kit/generation/models/nearest-ratio'

/** What a model is to take over from a film or a picture, as near as its lists come to that. */

type Source = Partial<Size>

/** "adaptive" and "auto" are the source's own. */
export const ratioLike = (source: Source, ratios: readonly string[]) =>
  ratios.find(ratio => ratio === 'adaptive' || ratio === 'auto') ?? nearestRatio(ratios, source)

/** The one of "480p", "720p", "4k" … that comes nearest to a film. */
export function resolutionLike({ width = 0, height = 0 }: Source, resolutions: readonly string[]) {
  const far = (name: string) => bend(linesOf(name), Math.min(width, height))
  return resolutions.toSorted((one, other) => far(one) - far(other))[0]
}

/** The nearest one; the shorter of two. Without one that has an end, there is none. */
export function durationLike(seconds: number, ascending: readonly number[]) {
  const far = (duration: number) => Math.abs(duration - seconds)
  return ascending.filter(duration => duration > 0).sort((one, other) => far(one) - far(other))[0]
}

function linesOf(resolution: string) {
  const [, number, unit] = /^(\d+)([pk])$/i.exec(resolution) ?? []
  return Number(number) * (unit?.toLowerCase() === 'k' ? 540 : 1) || Infinity
}

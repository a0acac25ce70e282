import type { Size } from '#renderer/canvas/core/graph/box'
import { ratioValue } from './image-sizes.ts'

/** By how much one shape has to be bent to become the other. */
export const bend = (one: number, other: number) => Math.abs(Math.log(one / other))

/** The one of a model's ratios that comes nearest to the shape of a picture or a film; none where it lists none. */
export function nearestRatio(ratios: readonly string[] = [], { width = 0, height = 0 }: Partial<Size>) {
  // 3:4 lies halfway between 9:16 and 1:1: a hair steeper, an upright picture stays upright
  const shape = (width / height) ** 1.001
  const far = (ratio: string) => bend(ratioValue(ratio)!, shape)
  return ratios.filter(ratioValue).sort((one, other) => far(one) - far(other))[0]
}

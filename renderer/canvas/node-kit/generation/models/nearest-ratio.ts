import type { Size } from '#renderer/canvas/core/graph/box'
import { ratioValue } from './image-sizes.ts'

/** By how much one shape has to be bent to become the other. */
export const bend = (one: number, other: number) => Math.abs(Math.log(one / other))

/** The one of a model's ratios that comes nearest to the shape of a picture or a film; none where it lists none. */
export function nearestRatio(ratios: readonly string[] = [], { width = 0, height = 0 }: Partial<Size>) {
  const far = (ratio: string) => bend(ratioValue(ratio)!, width / height)
  return ratios.filter(ratioValue).sort((one, other) => far(one) - far(other))[0]
}

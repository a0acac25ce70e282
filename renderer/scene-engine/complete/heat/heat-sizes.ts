/*
 * Chooses how many texels a heat texture gets for a size in scene units. Each side is four texels
 * per unit, clamped to a range of its own. Volumes are then shrunk evenly until they fit a budget
 * of texels, since their number grows with all three sides.
 */
import { clamp } from '#renderer/scene-engine/basics/values'

export type HeatSize = { width: number; height: number; depth: number }

const TEXELS_PER_UNIT = 4

/** At eight bytes each while it is built, a volume stays within 256 MiB. */
const VOLUME_BUDGET = 32 * 1024 * 1024

/**
 * A length of 100 gives 400 texels, while 10 would give 40 and is raised to a `least` of 256.
 */
const texels = (length: number, least: number, most: number) =>
  clamp(Math.round(length * TEXELS_PER_UNIT), least, most)

export const planeHeatTextureSize = (width: number, height: number) => ({
  width: texels(width, 256, 2048),
  height: texels(height, 256, 2048),
})

export const volumeHeatTextureSize = (width: number, height: number, depth: number) =>
  capVolumeTextureSize({ ...planeHeatTextureSize(width, height), depth: texels(depth, 8, 160) })

function capVolumeTextureSize(wanted: HeatSize, budget = VOLUME_BUDGET): HeatSize {
  let width = clamp(Math.floor(wanted.width), 2, 2048)
  let height = clamp(Math.floor(wanted.height), 2, 2048)
  let depth = clamp(Math.floor(wanted.depth), 2, 160)
  // The cube root spreads the excess over three sides and so keeps their proportions. A result of
  // 1 or more means that the volume already fits.
  const shrink = Math.cbrt(budget / (width * height * depth))
  if (shrink >= 1) return { width, height, depth }
  width = Math.max(24, Math.floor(width * shrink))
  height = Math.max(24, Math.floor(height * shrink))
  depth = Math.max(16, Math.floor(depth * shrink))
  // The least sides above can push the product over the budget again. 2048 by 2048 by 10 shrinks
  // to 1901 by 1901, but its depth goes from 9 up to 16, so this trims the longest side in turn
  // until 1448 by 1448 by 16 fits. The second condition ends the loop for a budget too small to
  // reach.
  while (width * height * depth > budget && (width > 16 || height > 16 || depth > 12)) {
    if (width >= height && width >= depth) width--
    else if (height >= depth) height--
    else depth--
  }
  return { width: Math.max(2, width), height: Math.max(2, height), depth: Math.max(2, depth) }
}

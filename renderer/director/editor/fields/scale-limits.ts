import { leastScale, type SceneObject } from '#director-document/schema/scene'

/** Of the fields for an object's scale. */
export function scaleLimits(object?: SceneObject) {
  const min = leastScale(object)
  return { min, decimals: min < 0.01 ? 4 : 2 }
}

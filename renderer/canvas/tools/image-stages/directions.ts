import { clamp } from '@vueuse/core'
import { z } from 'zod'

/**
 * As seen from the subject, in degrees. Azimuth 0 is where the picture was taken from, 90 its right edge; elevation 90
 * is straight above.
 */
export type Direction = { azimuth: number; elevation: number }

export const radians = (degrees: number) => (degrees * Math.PI) / 180

/** Into −180 up to, but without, 180. One that lies there already keeps every digit. */
export const wrapAzimuth = (degrees: number) =>
  degrees >= -180 && degrees < 180 ? degrees : ((((degrees + 180) % 360) + 360) % 360) - 180

export const isSameDirection = (one: Direction, other: Direction) =>
  wrapAzimuth(one.azimuth) === wrapAzimuth(other.azimuth) && one.elevation === other.elevation

/** X points to the picture's right edge, Y up, and Z to where it was taken from. */
export function pointAt({ azimuth, elevation }: Direction, distance = 1) {
  const [around, up] = [radians(azimuth), radians(elevation)]
  const level = distance * Math.cos(up)
  return { x: level * Math.sin(around), y: distance * Math.sin(up), z: level * Math.cos(around) }
}

/** A place as prompts name it. */
export const coordinates = ({ x, y, z }: ReturnType<typeof pointAt>) =>
  `(${[x, y, z].map(value => Number(value.toFixed(3)) + 0).join(', ')})`

/** Fields of stored settings. Whatever a file holds, each has a value that can be used. */
export const storedField = {
  azimuth: (usual: number) => z.number().transform(wrapAzimuth).catch(usual),
  between: (least: number, most: number, usual: number) =>
    z
      .number()
      .transform(value => clamp(value, least, most))
      .catch(usual),
  color: z
    .string()
    .regex(/^#[\da-f]{6}$/i)
    .catch('#ffffff'),
  flag: z.boolean().catch(false),
  text: z.string().catch(''),
}

/** The last choice of model and output. */
export const storedOutput = { model: storedField.text, size: storedField.text, ratio: storedField.text }

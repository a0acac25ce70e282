import { z } from 'zod'
import { recordOf } from '#contracts/json'
import { storedField, storedOutput } from './directions.ts'

/** Kept by the node, as `multiAngle`. */
export type ImageMultiAngleSettings = z.output<typeof schema>

/** From the subject to the camera that took the picture. */
export const REFERENCE_DISTANCE = 4.8
export const CAMERA_LIMITS = { elevation: 80, nearest: 2, farthest: 10 }

/** In millimetres, on 35 mm film. */
export const lensFocalLengths = { standard: 50, wide: 24 }

const schema = z.object({
  azimuth: storedField.azimuth(0),
  elevation: storedField.between(-CAMERA_LIMITS.elevation, CAMERA_LIMITS.elevation, 0),
  distance: storedField.between(CAMERA_LIMITS.nearest, CAMERA_LIMITS.farthest, REFERENCE_DISTANCE),
  lens: z.enum(['standard', 'wide']).catch('standard'),
  /** The stage shows the camera from outside, or what it sees. */
  viewMode: z.enum(['orbit', 'camera']).catch('orbit'),
  ...storedOutput,
})

export const parseMultiAngleSettings = (value: unknown) => schema.parse(recordOf(value))

const view = (id: string, label: string, azimuth: number, elevation = 0) => ({
  id,
  label,
  settings: { azimuth, elevation },
})

export const multiAngleViewPresets = [
  view('front', '正面', 0),
  view('back', '背面', -180),
  view('leftFront', '左前', -45),
  view('rightFront', '右前', 45),
  view('left', '左侧', -90),
  view('right', '右侧', 90),
  view('leftBack', '左后', -135),
  view('rightBack', '右后', 135),
  view('high', '俯拍', 0, 60),
  view('low', '仰拍', 0, -60),
]

/** A translation key. */
export const shotSizeForDistance = (distance: number) =>
  distance <= 3.5 ? '近景' : distance >= 7 ? '远景' : '中景'

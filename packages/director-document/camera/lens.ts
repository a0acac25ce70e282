import { degrees, radians } from '#director-document/math/rotations'
import { clamp } from '#director-document/math/vectors'
import { FOV_RANGE, type CameraView } from '#director-document/schema/camera'

/** In millimetres: 35 lie on the longer side of the frame. */
const filmHeight = (aspect: number) => 35 / Math.max(aspect, 1)

export const focalLengthToFov = (focalLength: number, aspect: number) =>
  degrees(2 * Math.atan((0.5 * filmHeight(aspect)) / focalLength))

export const focalLengthOfFov = (fov: number, aspect: number) =>
  (0.5 * filmHeight(aspect)) / Math.tan(radians(fov) / 2)

export const fovToFocalLength = ({ camera }: CameraView, aspect: number) =>
  focalLengthOfFov(camera.fov, aspect)

/** As near to the focal length as a stored view may be. */
export const storableFov = (focalLength: number, aspect: number) =>
  clamp(focalLengthToFov(focalLength, aspect), FOV_RANGE.least, FOV_RANGE.most)

import { failure } from '#contracts/errors'
import { radians } from '#director-document/math/rotations'
import {
  along,
  AXES,
  cross,
  dot,
  mixVectors,
  normalize,
  subtract,
  vector,
  type Vector,
} from '#director-document/math/vectors'

export type Box = { min: Vector; max: Vector }
export type ScreenRectangle = { left: number; right: number; top: number; bottom: number }
/** The free part of a view, and the size of the whole, in pixels. */
export type SafeArea = ScreenRectangle & { width: number; height: number }

/** The share of the free area that a framed box fills. */
const FILL = 0.82
const ONE_PERSON: Box = { min: vector(-1, 0, -1), max: vector(1, 1.8, 1) }

export const boxCorners = ({ min, max }: Box) =>
  [min.x, max.x].flatMap(x => [min.y, max.y].flatMap(y => [min.z, max.z].map(z => vector(x, y, z))))

/** Where a camera must stand, coming from a direction, to show all of a box in the free area. */
export function frameBoxInViewport(
  { fov, aspect, near }: { fov: number; aspect: number; near: number },
  wanted: Box,
  direction: Vector,
  { left, right, top, bottom, width, height }: SafeArea,
) {
  const box = AXES.some(axis => wanted.max[axis] < wanted.min[axis]) ? ONE_PERSON : wanted
  const centre = mixVectors(box.min, box.max, 0.5)
  let back = normalize(dot(direction, direction) < 1e-10 ? vector(1, 0.5, 1) : direction)
  if (Math.abs(back.y) > 0.999999) back = normalize({ ...back, z: back.z + 0.001 })
  const sideways = normalize(cross(vector(0, 1, 0), back))

  const slope = Math.tan(radians(fov) / 2)
  // across and up, in the coordinates of the device
  const axes = [
    {
      axis: sideways,
      slope: slope * aspect,
      middle: (left + right) / width - 1,
      half: ((right - left) / width) * FILL,
    },
    {
      axis: cross(back, sideways),
      slope,
      middle: 1 - (top + bottom) / height,
      half: ((bottom - top) / height) * FILL,
    },
  ]
  if (!axes.every(({ slope, half }) => slope > 0 && half > 0)) throw failure('舞台可用取景区域无效')

  const needs = boxCorners(box).flatMap(corner => {
    const offset = subtract(corner, centre)
    const depth = dot(offset, back)
    const toFit = axes.map(
      ({ axis, slope, middle, half }) => depth + Math.abs(dot(offset, axis) / slope + middle * depth) / half,
    )
    return [depth + 2 * near, ...toFit]
  })
  const distance = Math.max(1.5, ...needs)
  const target = axes.reduce(
    (point, { axis, slope, middle }) => along(point, axis, -middle * distance * slope),
    centre,
  )
  return { position: along(target, back, distance), target, distance }
}

import { sameJson } from '#contracts/json'
import { add, byAxis, clamp, cross, dot, normalize, subtract, times, vector, type Vector } from './vectors.ts'

export type Quaternion = { x: number; y: number; z: number; w: number }

export const radians = (degrees: number) => (degrees * Math.PI) / 180
export const degrees = (radians: number) => (radians * 180) / Math.PI
/** The same direction, between −π and π. */
export const wrapAngle = (angle: number) => Math.atan2(Math.sin(angle), Math.cos(angle))
/** The same direction, from 0 up to 360. */
export const wrapDegrees = (angle: number) => ((angle % 360) + 360) % 360

/** An angle beyond half a revolution stands for a turn, not just for an orientation. */
export const isTurn = (angle: number) => Math.abs(angle) > Math.PI + 1e-9

/**
 * Euler angles name each orientation twice. Of what was turned past 90°, the usual ones say that it is upside down in X
 * and in Z; these say how far it was turned.
 */
export function withLeastTilt(angles: Vector): Vector {
  const isUpsideDown = (angle: number) => Math.abs(angle) > Math.PI / 2 && !isTurn(angle)
  if (!isUpsideDown(angles.x) || !isUpsideDown(angles.z) || isTurn(angles.y)) return angles
  const { x, y, z } = angles
  const halfTurn = (angle: number) => (angle < 0 ? -Math.PI : Math.PI)
  return vector(x - halfTurn(x), halfTurn(y) - y, z - halfTurn(z))
}

/** Of Euler angles in the order XYZ. */
export function quaternionOf({ x, y, z }: Vector): Quaternion {
  const [cx, cy, cz] = [Math.cos(x / 2), Math.cos(y / 2), Math.cos(z / 2)]
  const [sx, sy, sz] = [Math.sin(x / 2), Math.sin(y / 2), Math.sin(z / 2)]
  return {
    x: sx * cy * cz + cx * sy * sz,
    y: cx * sy * cz - sx * cy * sz,
    z: cx * cy * sz + sx * sy * cz,
    w: cx * cy * cz - sx * sy * sz,
  }
}

/** Euler angles in the order XYZ. Where two axes coincide, Z is left at 0. */
export function eulerOf({ x, y, z, w }: Quaternion): Vector {
  const sine = clamp(2 * (x * z + w * y), -1, 1)
  const angles =
    Math.abs(sine) < 0.9999999
      ? [
          Math.atan2(2 * (w * x - y * z), 1 - 2 * (x * x + y * y)),
          Math.asin(sine),
          Math.atan2(2 * (w * z - x * y), 1 - 2 * (y * y + z * z)),
        ]
      : [Math.atan2(2 * (y * z + w * x), 1 - 2 * (x * x + z * z)), (Math.sign(sine) * Math.PI) / 2, 0]
  return withLeastTilt(vector(...angles.map(angle => angle + 0))) // −0 would not survive a file
}

/** First `b`, then `a`. */
export const multiply = (a: Quaternion, b: Quaternion): Quaternion => ({
  ...add(add(times(b, a.w), times(a, b.w)), cross(a, b)),
  w: a.w * b.w - dot(a, b),
})

export const invert = ({ x, y, z, w }: Quaternion): Quaternion => ({ x: -x, y: -y, z: -z, w })

export function rotate(point: Vector, by: Quaternion) {
  const twice = times(cross(by, point), 2)
  return add(add(point, times(twice, by.w)), cross(by, twice))
}

const cosineBetween = (a: Quaternion, b: Quaternion) => dot(a, b) + a.w * b.w

export const sameOrientation = (a: Vector, b: Vector) =>
  1 - Math.abs(cosineBetween(quaternionOf(a), quaternionOf(b))) < 1e-10

/** Along the shorter arc. */
export function slerp(from: Quaternion, to: Quaternion, share: number): Quaternion {
  const cosine = cosineBetween(from, to)
  const angle = Math.acos(Math.min(1, Math.abs(cosine)))
  const weight = (part: number) => (angle < 1e-6 ? part : Math.sin(part * angle) / Math.sin(angle))
  const [a, b] = [weight(1 - share), weight(share) * (cosine < 0 ? -1 : 1)]
  return { ...add(times(from, a), times(to, b)), w: from.w * a + to.w * b }
}

export const mixRotations = (from: Vector, to: Vector, share: number) =>
  eulerOf(slerp(quaternionOf(from), quaternionOf(to), share))

/** Where a camera of this orientation looks. */
export const viewingDirection = (orientation: Quaternion) => rotate(vector(0, 0, -1), orientation)

/** An upright camera that looks at a target, then rolled about its viewing axis. Straight down, its right is +X. */
export function lookRotation(position: Vector, target: Vector, roll = 0): Quaternion {
  const { x, y, z } = normalize(subtract(position, target))
  const level = Math.hypot(x, z)
  const heading = quaternionOf(vector(0, level < 1e-9 ? 0 : Math.atan2(x, z), 0))
  const pitch = quaternionOf(vector(-Math.atan2(y, level), 0, 0))
  return multiply(multiply(heading, pitch), quaternionOf(vector(0, 0, roll)))
}

/** How far a camera is turned about its viewing axis, against an upright one that looks the same way. */
export function rollFromOrientation(orientation: Quaternion) {
  const rest = multiply(invert(lookRotation(vector(), viewingDirection(orientation))), orientation)
  return wrapAngle(2 * Math.atan2(rest.z, rest.w))
}

export type Transform = { position: Vector; rotation: Vector; scale: Vector }

/** Goes the way from one transform to another, from elsewhere. What the way leaves alone stays to the last digit. */
export function repeatMove(start: Transform, from: Transform, to: Transform): Transform {
  const along = <Value>(unmoved: Value, begun: Value, ended: Value, move: () => Value) =>
    sameJson(begun, ended) ? unmoved : sameJson(unmoved, begun) ? ended : move()
  const turn = () => multiply(quaternionOf(to.rotation), invert(quaternionOf(from.rotation)))
  return {
    position: along(start.position, from.position, to.position, () =>
      add(start.position, subtract(to.position, from.position)),
    ),
    rotation: along(start.rotation, from.rotation, to.rotation, () =>
      eulerOf(multiply(turn(), quaternionOf(start.rotation))),
    ),
    scale: byAxis(axis =>
      along(start.scale[axis], from.scale[axis], to.scale[axis], () =>
        from.scale[axis] ? (start.scale[axis] * to.scale[axis]) / from.scale[axis] : to.scale[axis],
      ),
    ),
  }
}

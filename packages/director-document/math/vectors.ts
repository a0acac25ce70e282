/** Metres in world space with +Y up, radians about the three axes, or factors. */
export type Vector = { x: number; y: number; z: number }

export const AXES = ['x', 'y', 'z'] as const
export type Axis = (typeof AXES)[number]

/**
 * Missing numbers become 0, so spreading a list of one sets X alone.
 */
export const vector = (x = 0, y = 0, z = 0): Vector => ({ x, y, z })
/** Only the three numbers, of whatever has them. */
export const copyVector = ({ x, y, z }: Vector) => vector(x, y, z)
/**
 * The result has X, Y and Z only, so a `w` on the input is dropped by the functions built on this.
 */
export const byAxis = (value: (axis: Axis) => number) => vector(value('x'), value('y'), value('z'))

export const add = (a: Vector, b: Vector) => byAxis(axis => a[axis] + b[axis])
export const subtract = (a: Vector, b: Vector) => byAxis(axis => a[axis] - b[axis])
export const times = (a: Vector, factor: number) => byAxis(axis => a[axis] * factor)
/** The point that lies a distance along a direction. */
export const along = (from: Vector, direction: Vector, far: number) => add(from, times(direction, far))
/**
 * Ignores `w`, so quaternion code has to add that product itself.
 */
export const dot = (a: Vector, b: Vector) => a.x * b.x + a.y * b.y + a.z * b.z
export const cross = (a: Vector, b: Vector) =>
  vector(a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x)
export const lengthOf = (a: Vector) => Math.sqrt(dot(a, a))
export const distance = (a: Vector, b: Vector) => lengthOf(subtract(a, b))
/**
 * A zero vector stays zero, as its length is replaced by 1 instead of dividing by 0.
 */
export const normalize = (a: Vector) => times(a, 1 / (lengthOf(a) || 1))
/**
 * Compared axis by axis, limit included, so the reach is a cube and not a sphere.
 */
export const isNear = (a: Vector, b: Vector, within: number) =>
  AXES.every(axis => Math.abs(a[axis] - b[axis]) <= within)

/**
 * A share outside 0 to 1 goes on past the ends.
 */
export const mix = (from: number, to: number, share: number) => from + (to - from) * share
export const mixVectors = (from: Vector, to: Vector, share: number) =>
  byAxis(axis => mix(from[axis], to[axis], share))
export const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))
/**
 * Halves round up, also below zero: −2.5 becomes −2 at 0 decimals.
 */
export const roundTo = (value: number, decimals: number) =>
  Math.round(value * 10 ** decimals) / 10 ** decimals

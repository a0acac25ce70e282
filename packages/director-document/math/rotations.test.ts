/*
 * Holds the rotation functions against three.js, which serves as the reference for the order of
 * Euler angles, interpolation and camera orientation. Orientations are compared by the angle
 * between them, as one orientation has many sets of angles and two quaternions of opposite sign.
 * Exact equality is asked for only where a function promises to leave a value alone.
 */
import { Euler, PerspectiveCamera, Quaternion, Vector3 } from 'three'
import { expect, test } from 'vitest'
import {
  eulerOf,
  lookRotation,
  quaternionOf,
  repeatMove,
  rollFromOrientation,
  slerp,
  withLeastTilt,
  type Quaternion as Plain,
} from './rotations.ts'
import { vector } from './vectors.ts'

const apart = ({ x, y, z, w }: Plain, other: Quaternion) => new Quaternion(x, y, z, w).angleTo(other)
const theirs = ({ x, y, z }: ReturnType<typeof vector>) => new Quaternion().setFromEuler(new Euler(x, y, z))

// The last two have Y at ±90°, where the axes of X and Z coincide. There `eulerOf` leaves Z at 0,
// so the orientation survives the round trip but the angles do not.
test.each([
  vector(0.3, -1.2, 2.9),
  vector(-3, 2.5, 0.1),
  vector(0.4, Math.PI / 2, 0.2),
  vector(1, -Math.PI / 2, 0),
])('angles mean what they mean to the renderer: %o', angles => {
  const other = vector(2, 0.5, -2.8)
  expect(apart(quaternionOf(angles), theirs(angles))).toBeCloseTo(0, 6)
  expect(apart(quaternionOf(eulerOf(quaternionOf(angles))), theirs(angles))).toBeCloseTo(0, 6)
  expect(
    apart(slerp(quaternionOf(angles), quaternionOf(other), 0.3), theirs(angles).slerp(theirs(other), 0.3)),
  ).toBeCloseTo(0, 6)
})

test('someone who was turned past 90° is read as turned, not as upside down', () => {
  const halfTurn = Math.PI
  for (const [from, to] of [
    [vector(-halfTurn, 0.5, -halfTurn), vector(0, halfTurn - 0.5, 0)],
    [vector(halfTurn, -0.5, halfTurn), vector(0, 0.5 - halfTurn, 0)],
    [vector(3, 0.5, -3), vector(3 - halfTurn, halfTurn - 0.5, halfTurn - 3)],
  ] as const) {
    const read = withLeastTilt(from)
    for (const axis of ['x', 'y', 'z'] as const) expect(read[axis]).toBeCloseTo(to[axis], 9)
    expect(apart(quaternionOf(read), theirs(from))).toBeCloseTo(0, 6)
  }
  // None of these may be rewritten, so the very same object is expected: Z is not past 90° in the
  // first, X is a whole turn in the second, and X is 0 in the third.
  for (const kept of [vector(halfTurn, 0.5, 0), vector(2 * halfTurn, 0, halfTurn), vector(0, 3, 3)])
    expect(withLeastTilt(kept)).toBe(kept)
})

test('a camera looks and rolls as the renderer has it, and its roll is read back, also straight down', () => {
  const camera = new PerspectiveCamera()
  camera.position.set(3, 2, -4)
  camera.lookAt(new Vector3(0, 1, 1))
  camera.rotateZ(-2.5)
  expect(apart(lookRotation(camera.position, vector(0, 1, 1), -2.5), camera.quaternion)).toBeCloseTo(0, 6)
  expect(rollFromOrientation(camera.quaternion)).toBeCloseTo(-2.5)
  // Straight down there is no heading to derive, so this covers the case where +X is taken as
  // right.
  expect(rollFromOrientation(lookRotation(vector(0, 5, 0), vector(), 1))).toBeCloseTo(1)
})

test('a move is repeated from elsewhere, and what it left alone stays to the last digit', () => {
  const [rest, one] = [vector(0.1, 7, 0), vector(1, 1, 1)]
  const start = { position: vector(0.1, 0, 0), rotation: rest, scale: vector(2, 2, 2) }
  const from = { position: vector(3, 0, 1), rotation: vector(0, Math.PI / 2, 0), scale: one }
  // Only Y moves, by 0.2. The start's rotation comes back untouched, with its 7 radians, which a
  // trip through a quaternion would have wrapped.
  expect(repeatMove(start, from, { ...from, position: vector(3, 0.2, 1) })).toEqual({
    ...start,
    position: vector(0.1, 0.2, 0),
  })
  const grown = { ...from, rotation: vector(0, Math.PI, 0), scale: vector(3, 1, 1) }
  const { rotation, scale } = repeatMove({ ...start, rotation: vector() }, from, grown)
  expect(apart(quaternionOf(rotation), theirs(vector(0, Math.PI / 2, 0)))).toBeCloseTo(0, 6)
  // Scale is repeated as a ratio on each axis: 2 · 3 / 1 = 6.
  expect(scale).toEqual(vector(6, 2, 2))
  // Starting where the move began gives its end exactly, with nothing computed.
  expect(repeatMove(start, start, from)).toEqual(from)
})

import { PerspectiveCamera, Plane, Raycaster, Vector2, Vector3 } from 'three'
import { degrees, radians } from '#director-document/math/rotations'

/** In degrees. */
export type SunAngles = { azimuth: number; elevation: number }
export type SunHandle = keyof SunAngles

const RADIUS = 1.65
/** The plane of the elevation's arc. */
const ARC_X = -2

const eye = new PerspectiveCamera(40, 1, 0.1, 30)
eye.position.set(5, 3.6, 6)
eye.lookAt(-0.35, 0, 0)
eye.updateMatrixWorld()

/** In percent of a square view. */
function onView(x: number, y: number, z: number) {
  const seen = new Vector3(x, y, z).project(eye)
  return { x: (seen.x + 1) * 50, y: (1 - seen.y) * 50 }
}

const onRing = (angle: number) =>
  onView(RADIUS * Math.sin(radians(angle)), 0, RADIUS * Math.cos(radians(angle)))
const onArc = (angle: number) =>
  onView(ARC_X, RADIUS * Math.sin(radians(angle)), RADIUS * Math.cos(radians(angle)))
const pathOf = (...points: { x: number; y: number }[]) =>
  `M${points.map(({ x, y }) => `${x},${y}`).join('L')}`
const steps = (count: number, from: number, to: number) =>
  Array.from({ length: count + 1 }, (_, index) => from + ((to - from) * index) / count)

/** What doesn't move: paths for a drawing of 100 by 100, and its labels. */
export const sunDiagram = {
  grid: steps(10, -2.25, 2.25)
    .map(
      at =>
        pathOf(onView(at, -0.85, -2.25), onView(at, -0.85, 2.25)) +
        pathOf(onView(-2.25, -0.85, at), onView(2.25, -0.85, at)),
    )
    .join(''),
  ring: pathOf(...steps(64, 0, 360).map(onRing)),
  arc: pathOf(...steps(64, -90, 90).map(onArc)),
  centre: onView(0, 0, 0),
  labels: [
    { text: '前', ...onView(0, 0.45, 2.1) },
    { text: '后', ...onView(0, 0, -2.3) },
    { text: '上', ...onView(ARC_X, 2.1, 0) },
    { text: '下', ...onView(ARC_X, -2.3, 0) },
  ],
}

export function placeSun({ azimuth, elevation }: SunAngles) {
  const { x, y, z } = new Vector3().setFromSphericalCoords(RADIUS, radians(90 - elevation), radians(azimuth))
  const sun = onView(x, y, z)
  const short = 0.35 / RADIUS
  return {
    sun,
    ray: pathOf(sun, onView(x * short, y * short, z * short)),
    guide: pathOf(sun, onView(x, 0, z), sunDiagram.centre),
    azimuth: onRing(azimuth),
    elevation: onArc(elevation),
  }
}

/** The angle of a handle that a point of the view means, given from 0 to 1; nothing too near its axis. */
export function angleAt(handle: SunHandle, across: number, down: number) {
  const caster = new Raycaster()
  caster.setFromCamera(new Vector2(across * 2 - 1, 1 - down * 2), eye)
  const plane =
    handle === 'azimuth' ? new Plane(new Vector3(0, 1, 0)) : new Plane(new Vector3(1, 0, 0), -ARC_X)
  const hit = caster.ray.intersectPlane(plane, new Vector3())
  const side = handle === 'azimuth' ? hit?.x : hit?.y
  return hit && Math.hypot(side!, hit.z) >= 0.05 ? degrees(Math.atan2(side!, hit.z)) : undefined
}

export const directionWord = (azimuth: number) =>
  ['前方', '右侧', '后方', '左侧'][Math.round(azimuth / 90) % 4]!

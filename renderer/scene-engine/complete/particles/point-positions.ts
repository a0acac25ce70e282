// Where a cloud's points are, and in what colours.
import { clamp, isFilledList, kindKey, listOf, numeric, recordOf } from '#renderer/scene-engine/basics/values'
import { readPoint } from '#renderer/scene-engine/basics/vectors'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { Color } from 'three'
import { halfExtentsOf } from './particle-motions.ts'

export const MOST_PARTICLES = 500_000

const BALL = 'sphere'
const SHELLS = new Set(['shell', 'sphere-shell', 'halo'])

/** Three numbers for each point; none where the record neither lists nor counts them. */
export function resolvePointPositions(record: ObjectRecord) {
  const listed = listOf(record.positions).flatMap(readPoint)
  if (listed.length > 0) return Float32Array.from(listed)
  // A filled list in which no point can be read still tells how many are wanted: four such entries
  // scatter four points.
  const wanted = isFilledList(record.positions) ? record.positions.length : (numeric(record.count) ?? 0)
  // Limits scattered points only, since listed ones have returned above. 2.9 becomes 2 and -3
  // becomes 0.
  const count = clamp(Math.floor(wanted), 0, MOST_PARTICLES)
  return scatter(count, placerOf(record))
}

/**
 * Calls `place` once for each point with the index of its first number: with a stride of 4, at 0,
 * 4, 8. What `place` leaves unwritten stays 0.
 */
export function scatter(count: number, place: (into: Float32Array, at: number) => void, stride = 3) {
  const positions = new Float32Array(count * stride)
  for (let point = 0; point < count; point++) place(positions, point * stride)
  return positions
}

/** One colour for each point; the last of the list goes on. */
export function resolvePointColors({ colors }: ObjectRecord, count: number) {
  if (!isFilledList(colors)) return null
  const channels = colors.slice(0, count).flatMap(readPointColor)
  const last = channels.slice(-3)
  // Red and blue for four points give six channels; indexes 6 to 11 then repeat blue through index
  // % 3.
  return Float32Array.from({ length: count * 3 }, (_, index) => channels[index] ?? last[index % 3]!)
}

export function placeInBox(record: ObjectRecord) {
  const half = halfExtentsOf(record)
  return (into: Float32Array, at: number) => {
    for (const [axis, extent] of [half.x, half.y, half.z].entries())
      into[at + axis] = between(-extent, extent)
  }
}

function placerOf(record: ObjectRecord) {
  const { distribution, emitter, geometry, bounds } = record
  const places = [distribution, emitter, record, geometry].map(recordOf)
  // The first numeric value wins, asked in the order of `places` and then of the extra values.
  const read = (key: string, ...more: unknown[]) =>
    [...places.map(place => place[key]), ...more].map(numeric).find(value => value !== undefined)
  const written =
    typeof distribution === 'string' ? distribution : (distribution ?? recordOf(emitter).distribution)
  const mode = kindKey(
    typeof written === 'string' ? written : (recordOf(written).type ?? recordOf(written).mode),
  )
  const half = halfExtentsOf(record)
  // Without a radius the largest half side serves: a box of 20 by 40 by 10 gives 20.
  const radius = read('radius', recordOf(bounds).radius) ?? Math.max(...half.toArray().map(Math.abs))
  // Any other mode, or a radius that is not positive, fills the box instead.
  if ((mode !== BALL && !SHELLS.has(mode)) || radius <= 0) return placeInBox(record)
  const inner = clamp(read('innerRadius') ?? 0, 0, radius)
  // By default 12% of the radius but at least 1: radius 50 gives a shell from 47 to 53, radius 5
  // one from 4.5 to 5.5.
  const thickness = Math.max(0, read('thickness') ?? Math.max(0.12 * radius, 1))
  const distance =
    mode === BALL
      ? () => Math.cbrt(between(inner ** 3, radius ** 3)) // as many in each part of the volume
      : () => Math.max(0, between(radius - thickness / 2, radius + thickness / 2))
  return (into: Float32Array, at: number) => {
    // Equal slices of height hold equal areas of a sphere, so an even y with an even angle doesn't
    // crowd the poles.
    const y = between(-1, 1)
    const angle = between(0, 2 * Math.PI)
    const [ring, length] = [Math.sqrt(1 - y * y), distance()]
    into.set([length * ring * Math.cos(angle), length * y, length * ring * Math.sin(angle)], at)
  }
}

const between = (least: number, most: number) => least + (most - least) * Math.random()

function readPointColor(color: unknown) {
  if (typeof color === 'string') return new Color(color).toArray()
  // Channels run from 0 to 1, so 255 ends as 1. An unreadable channel is 0 here but 1 below, which
  // makes a list of any other length white.
  if (Array.isArray(color) && color.length === 3) return color.map(value => clamp(numeric(value) ?? 0, 0, 1))
  const { r, g, b } = recordOf(color)
  return [r, g, b].map(value => clamp(numeric(value) ?? 1, 0, 1))
}

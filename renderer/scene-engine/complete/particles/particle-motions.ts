// The `motion` of a cloud of particles: a word, a record, or a list of both.
import { isRecord, type JsonRecord } from '#contracts/json'
import {
  finite,
  isFilledList,
  kindKey,
  numeric,
  recordOf,
  trimmed,
} from '#renderer/scene-engine/basics/values'
import { readPosition } from '#renderer/scene-engine/basics/vectors'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'
import { Vector3 } from 'three'

export type MotionEntry = JsonRecord & { type: string }

export const DEFAULT_PARTICLE_SPEED = 1.5
const DOWN = new Vector3(0, -1, 0)
const DRIFTS = new Set(['drift', 'rise', 'fall'])

/**
 * Flattens lists at any depth into one list of entries, keeping their order; whatever has no
 * usable type adds nothing.
 */
export function normalizeMotionList(motion: unknown): MotionEntry[] {
  if (Array.isArray(motion)) return motion.flatMap(normalizeMotionList)
  if (trimmed(motion)) return [{ type: kindKey(motion) }]
  if (!isRecord(motion)) return []
  // A record holding a `motions` list stands for that list alone: its own type and speed don't
  // reach the entries.
  if (Array.isArray(motion.motions)) return normalizeMotionList(motion.motions)
  return trimmed(motion.type) ? [{ ...motion, type: kindKey(motion.type) }] : []
}

export const hasMotionValue = (motion: unknown) =>
  trimmed(motion) !== '' ||
  isFilledList(motion) ||
  isFilledList(recordOf(motion).motions) ||
  trimmed(recordOf(motion).type) !== ''

export const isDrift = ({ type }: MotionEntry) => DRIFTS.has(type)

/** Of length 1. Without a direction of its own, a drift rises and only a "fall" falls. */
export function resolveDriftDirection({ type, direction }: MotionEntry) {
  // Normalizing below changes this new vector, not what readPosition returned.
  const given = new Vector3().copy(readPosition(direction))
  // A given direction wins even for a "fall": (3, 0, 4) becomes (0.6, 0, 0.8). Near zero there is
  // nothing to normalize, so the type decides.
  return given.length() > 1e-6 ? given.normalize() : new Vector3(0, type === 'fall' ? -1 : 1, 0)
}

/** In units a second. */
export function resolveEmitterVelocity(record: ObjectRecord) {
  const [compute, emitter] = [recordOf(record.compute), recordOf(record.emitter)]
  // The first holder with a finite speed wins, and a speed of 0 counts as given.
  const speedOf = (...holders: JsonRecord[]) =>
    holders.map(holder => finite(holder.speed)).find(speed => speed !== undefined) ?? DEFAULT_PARTICLE_SPEED
  const drift = normalizeMotionList(record.motion).find(isDrift)
  if (drift) return resolveDriftDirection(drift).multiplyScalar(speedOf(drift, emitter, record))
  // Only the direction of the velocity counts, its length is dropped: (0, 10, 0) at speed 2 gives
  // (0, 2, 0).
  const given = [compute, emitter, record].map(({ velocity }) => velocity).find(isRecord)
  const direction = new Vector3().copy(readPosition(given, DOWN))
  if (direction.lengthSq() <= 1e-8) direction.copy(DOWN)
  return direction.normalize().multiplyScalar(speedOf(compute, emitter, record))
}

/** Half the sides of the box in which the particles live. */
export function halfExtentsOf({ bounds, geometry }: ObjectRecord) {
  // `bounds` replaces `geometry` whole, without mixing sides: bounds of width 20 alone give (10,
  // 50, 50).
  const { width, height, depth } = recordOf(bounds ?? geometry)
  return new Vector3(numeric(width) ?? 100, numeric(height) ?? 100, numeric(depth) ?? 100).multiplyScalar(0.5)
}

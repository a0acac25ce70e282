import { isRecord } from '#contracts/json'
import { numeric, recordOf } from './values.ts'

export type Vector = { x: number; y: number; z: number }

const ORIGIN: Vector = Object.freeze({ x: 0, y: 0, z: 0 })
const UNIT: Vector = Object.freeze({ x: 1, y: 1, z: 1 })

export function readPosition(value: unknown, fallback = ORIGIN): Vector {
  const { x, y, z } = recordOf(value)
  return { x: numeric(x) ?? fallback.x, y: numeric(y) ?? fallback.y, z: numeric(z) ?? fallback.z }
}

/** The three numbers of a point, written as a list or as a record; none for anything else. */
export function readPoint(point: unknown) {
  if (Array.isArray(point) && point.length >= 3) return point.slice(0, 3).map(value => numeric(value) ?? 0)
  return isRecord(point) ? [point.x, point.y, point.z].map(value => numeric(value) ?? 0) : []
}

/** In radians; `rotationX` wins over `x`. */
export function readRotation(value: unknown, fallback = ORIGIN) {
  const { rotationX: x, rotationY: y, rotationZ: z } = recordOf(value)
  return readPosition({ x, y, z }, readPosition(value, fallback))
}

/** `scaleX` wins over `x`. */
export function readScale(value: unknown, fallback = UNIT) {
  const { scaleX: x, scaleY: y, scaleZ: z } = recordOf(value)
  return readPosition({ x, y, z }, readPosition(value, fallback))
}

// Any field of a document may hold anything. These readers give the type asked for, or a harmless nothing.
import { isRecord, recordOf, trimmed, type JsonRecord } from '#contracts/json'

export { listOf, recordOf, recordsOf, trimmed } from '#contracts/json'

/** Values that name a kind are compared without case and blanks. */
export const kindKey = (value: unknown) => trimmed(value).toLowerCase()

export const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)

export const finite = (value: unknown) => (isFiniteNumber(value) ? value : undefined)

/** Like `finite`, but numeric text counts too. */
export function numeric(value: unknown) {
  if (typeof value === 'number') return finite(value)
  return value == null || typeof value === 'object' ? undefined : finite(Number(value))
}

export const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

export const isFilledList = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > 0

export const isFilledRecord = (value: unknown): value is JsonRecord =>
  isRecord(value) && Object.keys(value).length > 0

/** No instance of any class. */
export const isPlainRecord = (value: unknown): value is JsonRecord =>
  isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value))

export const jsonCopy = <T>(value: T): T => JSON.parse(JSON.stringify(value) ?? 'null')

const PROTOTYPE_KEYS = new Set(['__proto__', 'constructor', 'prototype'])

/** Through these a document could reach what isn't its own. */
export const isPrototypeKey = (key: string) => PROTOTYPE_KEYS.has(key)

/** A record's entries, without the keys through which a document could reach a prototype. */
export const safeEntries = (value: unknown) =>
  Object.entries(recordOf(value)).filter(([key]) => !PROTOTYPE_KEYS.has(key))

/** Looks up a key that a document chose. */
export const ownField = (value: unknown, key: string) =>
  isRecord(value) && !PROTOTYPE_KEYS.has(key) && Object.hasOwn(value, key) ? value[key] : undefined

/** Lays each record over the ones before it, key by key. */
export const overlay = (...layers: unknown[]): JsonRecord => Object.fromEntries(layers.flatMap(safeEntries))

export const without = (record: unknown, ...keys: string[]): JsonRecord =>
  Object.fromEntries(safeEntries(record).filter(([key]) => !keys.includes(key)))

export const withoutUndefined = <T extends object>(record: T) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T

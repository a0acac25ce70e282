// What a script can touch: the members of object handles, and plain data. Nothing leads on to the page.
import { toPlainJson } from '#renderer/scene-engine/complete/basics/plain-json'
import { isPlainRecord, isPrototypeKey } from '#renderer/scene-engine/basics/values'

/** The rest of a handle is read, never set. */
const SETTABLE = new Set(['visible'])
const OPAQUE = new Set(['object3D'])

const handles = new WeakSet<object>()

export function asHandle<T extends object | null>(handle: T) {
  if (handle) handles.add(handle)
  return handle
}

export function readMember(value: unknown, name: string): unknown {
  if (isHandle(value))
    return Object.hasOwn(value, name) && !OPAQUE.has(name) ? Reflect.get(value, name) : undefined
  if (typeof value === 'string') return name === 'length' ? value.length : undefined
  return isPlain(value) && Object.hasOwn(value, name) && !isPrototypeKey(name)
    ? Reflect.get(value, name)
    : undefined
}

export function writeMember(value: unknown, name: string, newValue: unknown) {
  const allowed = isHandle(value) ? SETTABLE.has(name) : isPlain(value) && !isPrototypeKey(name)
  if (allowed) Reflect.set(value as object, name, newValue)
}

/** A copy of what an event says, without what it refers to. */
export function plainPayload(payload: unknown) {
  if (!(payload instanceof Event)) return toPlainJson(payload) ?? null
  const fields: Record<string, unknown> = {}
  // an event's fields stand on its prototypes; the capitals among them are constants
  for (const name in payload) {
    const value: unknown = Reflect.get(payload, name)
    if (/^[a-z]/.test(name) && ['string', 'number', 'boolean'].includes(typeof value)) fields[name] = value
  }
  return fields
}

/** "1" equals 1 and true, null equals only nothing, and texts, handles and records only themselves. */
export function looselyEqual(left: unknown, right: unknown) {
  if (left == null || right == null) return left == null && right == null
  if (typeof left === typeof right || !isSimple(left) || !isSimple(right)) return left === right
  return Number(left) === Number(right)
}

export const toNumber = (value: unknown) => (value === null ? 0 : isSimple(value) ? Number(value) : NaN)

const isSimple = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value)

const isHandle = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && handles.has(value)

const isPlain = (value: unknown): value is object => Array.isArray(value) || isPlainRecord(value)

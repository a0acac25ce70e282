import { safeEntries } from '#renderer/scene-engine/basics/values'

/** By these flags the rendering library marks its live objects. */
const LIVE_FLAGS =
  `isObject3D isMaterial isGeometry isBufferGeometry isTexture isVector2 isVector3 isVector4 isColor
  isEuler isQuaternion isMatrix3 isMatrix4`.split(/\s+/)

/** What of a value can be stored in a document. Levels beyond the limit become null. */
export function toPlainJson(value: unknown, depthLimit = 20): unknown {
  if (depthLimit < 0 || value === null) return null
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  if (typeof value === 'string' || typeof value === 'boolean') return value
  if (typeof value !== 'object' || LIVE_FLAGS.some(flag => Reflect.get(value, flag))) return undefined
  const copy = (inner: unknown) => toPlainJson(inner, depthLimit - 1)
  if (Array.isArray(value)) return value.map(copy).filter(entry => entry !== undefined)
  const entries = safeEntries(value).map(([key, field]) => [key, copy(field)])
  return Object.fromEntries(entries.filter(([, field]) => field !== undefined))
}

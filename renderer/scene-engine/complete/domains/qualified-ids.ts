// A domain's id names its ancestors: "plant.conveyor" belongs to "plant".
import { trimmed } from '#renderer/scene-engine/basics/values'
import { isQualifiedDomainId } from '#renderer/scene-engine/domains/domain-registry'

/**
 * Throws instead of giving an empty answer, so the functions that split an id can rely on its
 * form.
 */
function requireQualifiedDomainId(value: unknown) {
  if (!isQualifiedDomainId(value)) throw new Error(`[domain] invalid qualified id: ${value}`)
  return trimmed(value)
}

export const qualifiedIdLeaf = (id: unknown) => requireQualifiedDomainId(id).split('.').at(-1)!

export const parentQualifiedId = (id: unknown) => ancestorQualifiedIds(id)[0] ?? null

/** The nearest first. */
export function ancestorQualifiedIds(id: unknown) {
  const segments = requireQualifiedDomainId(id).split('.')
  // For "a.b.c" two segments follow the first: index 0 keeps two of three, "a.b", and index 1
  // keeps one, "a".
  return segments.slice(1).map((_segment, index) => segments.slice(0, segments.length - 1 - index).join('.'))
}

export const isTopLevelDomainKey = (value: unknown) => trimmed(value) !== '' && !trimmed(value).includes('.')

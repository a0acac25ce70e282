import { toPlainJson } from '#renderer/scene-engine/complete/basics/plain-json'
import { recordOf, recordsOf, trimmed } from '#renderer/scene-engine/basics/values'
import { idOf } from '#renderer/scene-engine/document/identities'
import type { ObjectRecord } from '#renderer/scene-engine/document/scene-document'

/** Each of a scene's 32 levels of children is two levels of JSON. */
export const DEEPEST = 100

/** Empty for a record that nothing identifies. */
export function recordIdentityKey(record: unknown) {
  const { boxInfoId, name } = recordOf(record)
  if (idOf(record)) return `id:${idOf(record)}`
  if (String(boxInfoId ?? '').trim()) return `box:${boxInfoId}`
  return trimmed(name) && `name:${trimmed(name)}`
}

/** An incoming record takes the place of its namesake; the others follow, those without a key last. */
export const mergeObjectLists = (base: unknown, incoming: unknown) => mergeListsByKey(base, incoming)

export function mergeListsByKey(
  base: unknown,
  incoming: unknown,
  merge = (_old: ObjectRecord, arrived: ObjectRecord) => arrived,
  keyOf: (record: ObjectRecord) => string = recordIdentityKey,
) {
  const [old, arrived] = [recordsOf(base), recordsOf(incoming)]
  if (old.length === 0) return recordsOf(toPlainJson(arrived, DEEPEST))
  const byKey = new Map(arrived.filter(keyOf).map(record => [keyOf(record), record]))
  const oldKeys = new Set(old.map(keyOf))
  const merged = [
    ...old.map(record => {
      const namesake = byKey.get(keyOf(record))
      return namesake ? merge(record, namesake) : record
    }),
    ...[...byKey.values()].filter(record => !oldKeys.has(keyOf(record))),
    ...arrived.filter(record => !keyOf(record)),
  ]
  return recordsOf(toPlainJson(merged, DEEPEST))
}

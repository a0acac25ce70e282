/*
 * Keeps a many-to-many relation between ids and keys in two maps that mirror each other. add and
 * remove write to both, and the other changes go through them or clear both, so the maps agree.
 * Ids and keys are trimmed on the way in and at each lookup.
 */
import { trimmed } from '#renderer/scene-engine/basics/values'

/** Ids under keys, to be asked from either side. */
export function createIdIndex() {
  const idsByKey = new Map<string, Set<string>>()
  const keysById = new Map<string, Set<string>>()

  function add(id: unknown, key: unknown) {
    if (!trimmed(id) || !trimmed(key)) return
    addToSet(idsByKey, trimmed(key), trimmed(id))
    addToSet(keysById, trimmed(id), trimmed(key))
  }
  function remove(id: unknown, key: unknown) {
    removeFromSet(idsByKey, trimmed(key), trimmed(id))
    removeFromSet(keysById, trimmed(id), trimmed(key))
  }
  function forget(id: unknown) {
    // remove takes keys out of the very set being walked. A Set allows this, and no key is
    // skipped.
    for (const key of keysById.get(trimmed(id)) ?? []) remove(id, key)
  }
  return {
    add,
    remove,
    forget,
    replace(id: unknown, keys: unknown[]) {
      forget(id)
      for (const key of keys) add(id, key)
    },
    // A copy, so the caller may change the index while going through the result.
    idsUnder: (key: unknown) => [...(idsByKey.get(trimmed(key)) ?? [])],
    keysOf: (id: unknown) => [...(keysById.get(trimmed(id)) ?? [])],
    counts: (prefix = '') => Object.fromEntries([...idsByKey].map(([key, ids]) => [prefix + key, ids.size])),
    clear() {
      idsByKey.clear()
      keysById.clear()
    },
  }
}

export function addToSet<T>(sets: Map<string, Set<T>>, key: string, item: T) {
  sets.set(key, (sets.get(key) ?? new Set<T>()).add(item))
}

export function removeFromSet<T>(sets: Map<string, Set<T>>, key: string, item: T) {
  const set = sets.get(key)
  // Empty sets are dropped, so the maps' sizes and counts cover only what is in use.
  if (set?.delete(item) && set.size === 0) sets.delete(key)
}

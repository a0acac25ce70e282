/*
 * Stores values by path and calls a path's watchers when `set` brings a first or different value.
 * Forgetting a tree calls nobody.
 */
import { isWithin } from '#contracts/workspace/workspace-path'

/** Values by path, each of which can be watched for changes. */
export function createWatchedMap<Value>(isSame: (a: Value, b: Value) => boolean = Object.is) {
  const values = new Map<string, Value>()
  const watchers = new Map<string, Set<() => void>>()
  return {
    get: (path: string) => values.get(path),
    has: (path: string) => values.has(path),
    copy: (): ReadonlyMap<string, Value> => new Map(values),

    set(path: string, value: Value) {
      const changed = !values.has(path) || !isSame(values.get(path)!, value)
      // Stored even if it counts as the same, because readers compare the objects themselves.
      values.set(path, value)
      // Runs over a copy, as a watcher may add or remove watchers.
      if (changed) for (const watcher of [...(watchers.get(path) ?? [])]) watcher()
    },

    forgetTree(root: string) {
      for (const path of values.keys()) if (isWithin(path, root)) values.delete(path)
    },

    watch(path: string, changed: () => void) {
      const own = () => changed() // the same function may watch twice
      const group = watchers.get(path) ?? new Set()
      watchers.set(path, group.add(own))
      return () => {
        group.delete(own)
        // Stopping twice mustn't delete a newer group for the same path.
        if (!group.size && watchers.get(path) === group) watchers.delete(path)
      }
    },
  }
}

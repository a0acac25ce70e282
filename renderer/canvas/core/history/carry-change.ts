import { isRecord, type JsonRecord, sameJson } from '#contracts/json'

/**
 * Does to `other` what has been done to the same thing between `was` and `is`. What is different there stays as it is;
 * records, and lists of items with ids, are followed into.
 */
export function carryChange(was: unknown, is: unknown, other: unknown): unknown {
  if (sameJson(was, is)) return other
  if (sameJson(was, other)) return is
  if (isRecord(was) && isRecord(is) && isRecord(other)) {
    const keys = carryOrder(Object.keys(was), Object.keys(is), Object.keys(other))
    const entries = keys.map(key => [key, carryChange(was[key], is[key], other[key])])
    return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
  }
  const lists = [was, is, other].map(itemsById)
  return lists.every(list => list !== undefined) ? carryItems(...(lists as [Items, Items, Items])) : other
}

type Items = Map<unknown, JsonRecord>

function itemsById(list: unknown): Items | undefined {
  if (!Array.isArray(list) || !list.every(item => isRecord(item) && item.id !== undefined)) return
  const items = new Map((list as JsonRecord[]).map(item => [item.id, item]))
  return items.size === list.length ? items : undefined
}

function carryItems(was: Items, is: Items, other: Items) {
  const ids = carryOrder([...was.keys()], [...is.keys()], [...other.keys()])
  return ids.flatMap(id => carryChange(was.get(id), is.get(id), other.get(id)) ?? [])
}

/** The order of all that `is` or `other` has. */
export const carryOrder = <Id>(was: readonly Id[], is: readonly Id[], other: readonly Id[]) =>
  sameJson(was, other) ? woven(is, other) : woven(other, is)

/** With those that only the second list has, each behind the one that it follows there. */
function woven<Id>(ids: readonly Id[], others: readonly Id[]) {
  const [all, known] = [[...ids], new Set(ids)]
  for (const [at, id] of others.entries())
    if (!known.has(id)) all.splice(all.indexOf(others[at - 1]!) + 1, 0, id)
  return all
}

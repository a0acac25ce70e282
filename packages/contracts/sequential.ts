/**
 * The list operations of the same names for callbacks that wait: one element at a time, in order, so that the
 * work on two elements never overlaps.
 */
export type Visit<T, R> = (value: T, index: number, list: readonly T[]) => R | Promise<R>

export async function mapAsync<T, R>(list: readonly T[], visit: Visit<T, R>, receiver?: unknown) {
  const mapped = new Array<R>(list.length)
  for await (const { index, result } of visits(list, visit, receiver)) mapped[index] = result
  return mapped
}

export async function filterAsync<T>(list: readonly T[], visit: Visit<T, unknown>, receiver?: unknown) {
  const kept: T[] = []
  for await (const { value, result } of visits(list, visit, receiver)) if (result) kept.push(value)
  return kept
}

export async function flatMapAsync<T, R>(
  list: readonly T[],
  visit: Visit<T, R | readonly R[]>,
  receiver?: unknown,
) {
  return (await mapAsync(list, visit, receiver)).flat() as R[]
}

export async function someAsync<T>(list: readonly T[], visit: Visit<T, unknown>, receiver?: unknown) {
  for await (const { result } of visits(list, visit, receiver)) if (result) return true
  return false
}

export async function everyAsync<T>(list: readonly T[], visit: Visit<T, unknown>, receiver?: unknown) {
  for await (const { result } of visits(list, visit, receiver)) if (!result) return false
  return true
}

/** Like its namesake, this one also visits the holes of a sparse list. */
export async function findAsync<T>(list: readonly T[], visit: Visit<T, unknown>, receiver?: unknown) {
  for await (const { value, result } of visits(Array.from(list), visit, receiver)) if (result) return value
}

export async function forEachAsync<T>(list: readonly T[], visit: Visit<T, unknown>, receiver?: unknown) {
  await mapAsync(list, visit, receiver)
}

export async function reduceAsync<T, R>(
  list: readonly T[],
  visit: (total: R, value: T, index: number, list: readonly T[]) => R | Promise<R>,
  initial: R,
) {
  let total = initial
  await forEachAsync(list, async (value, index) => {
    total = await visit(total, value, index, list)
  })
  return total
}

async function* visits<T, R>(list: readonly T[], visit: Visit<T, R>, receiver: unknown) {
  for (let index = 0; index < list.length; index++) {
    if (!(index in list)) continue
    const value = list[index]!
    yield { index, value, result: await visit.call(receiver, value, index, list) }
  }
}

import { failure } from '#contracts/errors'

/** The keys in their new order: all as given, or the given ones moved before another, or to the end. */
export function reorderReferences(
  current: readonly string[],
  given: readonly string[],
  mode: 'replace' | 'move',
  before?: string,
) {
  const rest = current.filter(key => !given.includes(key))
  if (rest.length + given.length !== current.length || (mode === 'replace' && rest.length))
    throw failure('参考已变化，请先读取 getReferences，并完整提供且不重复', 409)
  if (before !== undefined && !rest.includes(before)) throw failure('before 必须是未被移动的现有参考')
  return rest.toSpliced(before === undefined ? rest.length : rest.indexOf(before), 0, ...given)
}

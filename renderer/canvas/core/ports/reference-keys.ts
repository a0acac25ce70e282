import type { TargetInputValue } from './data-flow.ts'

/** Names one arriving value by where it comes from. */
export const encodeReferenceKey = ({
  source,
  sourceHandle,
}: Pick<TargetInputValue, 'source' | 'sourceHandle'>) =>
  encodeURIComponent(JSON.stringify([source, sourceHandle]))

/** The key in a copy whose nodes have new ids; a key that isn't understood stays. Some fields hold it as plain JSON. */
export function remapReferenceKey(key: string, newIds: ReadonlyMap<string, string>) {
  const isPlain = key.startsWith('[')
  try {
    const parts: unknown = JSON.parse(isPlain ? key : decodeURIComponent(key))
    if (!Array.isArray(parts) || parts.length !== 2 || typeof parts[1] !== 'string') return key
    const source = newIds.get(parts[0])
    if (source === undefined) return key
    const renamed = encodeReferenceKey({ source, sourceHandle: parts[1] })
    return isPlain ? decodeURIComponent(renamed) : renamed
  } catch {
    return key
  }
}

/** As the user ordered them; values that were never ordered follow. */
export function sortByReferenceOrder<T extends Pick<TargetInputValue, 'source' | 'sourceHandle'>>(
  values: readonly T[],
  order: readonly string[] = [],
) {
  const place = (value: T) => {
    const index = order.indexOf(encodeReferenceKey(value))
    return index < 0 ? order.length : index
  }
  return values.toSorted((one, other) => place(one) - place(other))
}

import { listOf, parseJson } from '#contracts/json'

/** What is nice to find again, such as where a view stood. Without a storage, or with a full one, work goes on. */
export function recall(key: string) {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

export function remember(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch {
    // the next start begins without it
  }
}

export function forget(key: string) {
  try {
    localStorage.removeItem(key)
  } catch {
    // without a storage there is nothing to forget
  }
}

/** Whatever else is found there reads as an empty list. */
export const recallList = (key: string) => listOf(parseJson(recall(key) ?? ''))

export function rememberList<Item>(key: string, list: Item[]) {
  remember(key, JSON.stringify(list))
  return list
}

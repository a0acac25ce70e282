/** A list in the page's storage. Whatever else is found there reads as an empty one. */
export function readStoredList(key: string): unknown[] {
  try {
    const list: unknown = JSON.parse(localStorage.getItem(key) ?? '[]')
    return Array.isArray(list) ? list : []
  } catch {
    return []
  }
}

export function writeStoredList<Item>(key: string, list: Item[]) {
  try {
    localStorage.setItem(key, JSON.stringify(list))
  } catch {
    // a full storage is no reason to stop the user
  }
  return list
}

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

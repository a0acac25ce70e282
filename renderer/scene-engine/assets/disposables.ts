// Weak and never walked: graphics memory is freed by walking the tree that leaves its scene.
const tracked = new WeakSet<object>()

/** Notes that the engine made an item that holds graphics memory, and gives it back. */
export function trackDisposable<T>(item: T) {
  if (Array.isArray(item)) item.forEach(trackDisposable)
  else if (typeof item === 'object' && item) tracked.add(item)
  return item
}

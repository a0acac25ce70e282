/** For a page in a plain browser; the desktop app keeps its own list, and asks before the window closes. */
const saves = new Set<() => unknown>()

/**
 * Called before the page closes, reloads, or leaves its canvas, project or account. Failing keeps the page where it
 * is. Ends by calling the answer.
 */
export function onPageSave(save: () => unknown): () => void {
  const { quorDesktop } = window
  if (quorDesktop) return quorDesktop.registerSaveHandler(save)
  saves.add(save)
  return () => void saves.delete(save)
}

/** Brings to disk what the page still holds. */
export async function savePage() {
  if (window.quorDesktop) return window.quorDesktop.flushSave()
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur() // commits pending input
  await Promise.all([...saves].map(async save => save()))
}

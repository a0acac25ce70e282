import { messageOf } from '#contracts/errors'

/** `stays` while only the canvas is left: the page keeps what it has in memory. */
type PageSave = (page: { stays: boolean }) => unknown

/** For a page in a plain browser; the desktop app keeps its own list, and asks before the window closes. */
const saves = new Set<PageSave>()
let staying = false

/** By their messages, which are all that comes back of them from the host's world. */
const failures = new Map<string, unknown>()

/**
 * Called before the page closes, reloads, or leaves its canvas, project or account. Failing keeps the page where it
 * is; with `isUnfinished`, nothing went wrong, and the user has been told what still runs. Ends by calling the answer.
 */
export function onPageSave(save: PageSave): () => void {
  const { quorDesktop } = window
  if (quorDesktop) return quorDesktop.registerSaveHandler(() => settle(save))
  saves.add(save)
  return () => void saves.delete(save)
}

/** The host's world hears only of what can be cloned: a promise with anything else would never settle there. */
async function settle(save: PageSave) {
  try {
    await save({ stays: staying })
  } catch (error) {
    failures.set(messageOf(error), error)
    throw new Error(messageOf(error))
  }
}

/** Brings to disk what the page still holds, which goes on showing something else. */
export async function savePage() {
  if (window.quorDesktop) {
    staying = true
    const saved = window.quorDesktop.flushSave()
    staying = false // all have begun
    return saved.catch(error => {
      throw failures.get(messageOf(error)) ?? error
    })
  }
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur() // commits pending input
  await Promise.all([...saves].map(async save => save({ stays: true })))
}

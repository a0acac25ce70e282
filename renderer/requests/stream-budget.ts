/**
 * A browser opens six connections to one server for requests with cookies, and a seventh waits until one of them ends.
 * It has six others for requests without them, and streams take those: a film that plays, a save or an upload never
 * waits for one of them to end. Half are for streams that only listen, for as long as a canvas or a chat is open.
 */
const MOST_OF_A_SORT = 3

export type StreamSort = 'work' | 'listening'

/** For a reply that stays open, within `withStreamSlot`. In place of the cookie, the document's id admits the window. */
export const fetchStream = (address: string, init: RequestInit) =>
  fetch(address, { ...init, credentials: window.quorDesktop ? 'omit' : 'same-origin' })

const open: Record<StreamSort, number> = { work: 0, listening: 0 }
const waiting: { sort: StreamSort; start: () => void }[] = []

/** Runs work that keeps a streamed reply open, as soon as there is room for it. The signal ends the waiting too. */
export async function withStreamSlot<T>(
  work: () => Promise<T>,
  signal?: AbortSignal,
  sort: StreamSort = 'work',
): Promise<T> {
  signal?.throwIfAborted()
  if (hasRoom(sort)) open[sort]++
  else await slotGiven(sort, signal)
  try {
    return await work()
  } finally {
    open[sort]--
    waiting.find(next => next.sort === sort)?.start()
  }
}

const hasRoom = (sort: StreamSort) => open[sort] < MOST_OF_A_SORT

function slotGiven(sort: StreamSort, signal?: AbortSignal) {
  return new Promise<void>((resolve, reject) => {
    const leave = () => void waiting.splice(waiting.indexOf(place), 1)
    const giveUp = () => {
      leave()
      reject(signal!.reason)
    }
    const place = {
      sort,
      start() {
        leave()
        open[sort]++
        signal?.removeEventListener('abort', giveUp)
        resolve()
      },
    }
    waiting.push(place)
    signal?.addEventListener('abort', giveUp, { once: true })
  })
}

/**
 * A browser opens six connections to one server, and a seventh request waits until one of them ends. Long-lived
 * streams therefore share four; the others remain for everything else. Some streams only listen, for as long as a
 * canvas or a chat is open: should they take three, a fifth lets two pieces of work go on side by side.
 */
const MOST_STREAMS = 4

export type StreamSort = 'work' | 'listening'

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
    for (const next of [...waiting]) if (hasRoom(next.sort)) next.start()
  }
}

function hasRoom(sort: StreamSort) {
  const all = open.work + open.listening
  return all < MOST_STREAMS || (all === MOST_STREAMS && (sort === 'listening' || open.work < 2))
}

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

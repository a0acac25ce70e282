/**
 * A browser opens six connections to one server, and a seventh request waits until one of them ends. Long-lived
 * streams therefore share four; the other two remain for everything else.
 */
const MOST_STREAMS = 4

let open = 0
const waiting: (() => void)[] = []

/** Runs work that keeps a streamed reply open, as soon as there is room for it. The signal ends the waiting too. */
export async function withStreamSlot<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  signal?.throwIfAborted()
  if (open < MOST_STREAMS) open++
  else await slotHandedOver(signal)
  try {
    return await work()
  } finally {
    const next = waiting.shift()
    if (next) next()
    else open--
  }
}

function slotHandedOver(signal?: AbortSignal) {
  return new Promise<void>((resolve, reject) => {
    const take = () => {
      signal?.removeEventListener('abort', giveUp)
      resolve()
    }
    const giveUp = () => {
      waiting.splice(waiting.indexOf(take), 1)
      reject(signal!.reason)
    }
    waiting.push(take)
    signal?.addEventListener('abort', giveUp, { once: true })
  })
}

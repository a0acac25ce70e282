/**
 * A browser opens six connections to one server, and a seventh request waits until one of them ends. Long-lived
 * streams therefore share four; the other two remain for everything else.
 */
const MOST_STREAMS = 4

/** A conversation or a channel of calls stays open while it waits for work, so one piece of work always has room. */
type StreamKind = 'lasting' | 'work'

const open = { lasting: 0, work: 0 }
const waiting: { kind: StreamKind; take: () => void }[] = []

const hasRoom = (kind: StreamKind) =>
  open.lasting + open.work < MOST_STREAMS || (kind === 'work' && !open.work)

/** Runs what keeps a streamed reply open, as soon as there is room for it. The signal ends the waiting too. */
export async function withStreamSlot<T>(
  run: () => Promise<T>,
  signal?: AbortSignal,
  kind: StreamKind = 'lasting',
): Promise<T> {
  signal?.throwIfAborted()
  if (hasRoom(kind)) open[kind]++
  else await slotHandedOver(kind, signal)
  try {
    return await run()
  } finally {
    open[kind]--
    waiting.find(stream => hasRoom(stream.kind))?.take()
  }
}

function slotHandedOver(kind: StreamKind, signal?: AbortSignal) {
  return new Promise<void>((resolve, reject) => {
    const leave = () => {
      signal?.removeEventListener('abort', giveUp)
      waiting.splice(waiting.indexOf(stream), 1)
    }
    const giveUp = () => {
      leave()
      reject(signal!.reason)
    }
    const stream = {
      kind,
      take() {
        leave()
        open[kind]++
        resolve()
      },
    }
    waiting.push(stream)
    signal?.addEventListener('abort', giveUp)
  })
}

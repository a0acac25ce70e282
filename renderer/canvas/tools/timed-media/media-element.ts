import { failure } from '#contracts/errors'

export type MediaWait = {
  signal?: AbortSignal
  /** What to say when the element can't read its file, and when it takes too long. Translation keys. */
  failed: string
  timedOut?: string
}

const PATIENCE_MS = 15_000

/** Waits for an event of a player. */
export function mediaEvent(
  media: HTMLMediaElement,
  name: string,
  { signal, failed, timedOut = failed }: MediaWait,
) {
  const over = new AbortController()
  const listening = { signal: over.signal }
  return new Promise<unknown>((resolve, reject) => {
    signal?.throwIfAborted()
    signal?.addEventListener('abort', () => reject(signal.reason), listening)
    media.addEventListener(name, resolve, listening)
    media.addEventListener('error', () => reject(failure(failed)), listening)
    const timer = setTimeout(() => reject(failure(timedOut, 504)), PATIENCE_MS)
    over.signal.addEventListener('abort', () => clearTimeout(timer))
  }).finally(() => over.abort())
}

/** In seconds; 0 while it isn't known. */
export const mediaDuration = ({ duration }: HTMLMediaElement) => (Number.isFinite(duration) ? duration : 0)

/** The moment at which the last frame before a cut shows: the next frame begins at the cut itself. */
export const justBefore = (cut: number) => Math.max(0, cut - 0.01)

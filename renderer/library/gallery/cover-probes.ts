import type { LibraryWork } from '#contracts/api/library'
import { libraryCardMedia } from '#renderer/library/library-media'
import { decodeImage } from '#renderer/media'

/** `ratio` is width over height. */
export type Cover = { address: string; ratio: number }

const LONGEST_PROBE_MS = 9000

/** For the life of the page: coming back to a gallery probes nothing again. */
const covers = new Map<string, Cover>()
const ratios = new Map<string, number>()

export const knownCover = ({ tweet_id }: LibraryWork) => covers.get(tweet_id)

/** The first of a work's pictures that can be shown, decoded, so that its card has its height from the start. */
export async function probeCover(work: LibraryWork, signal: AbortSignal) {
  for (const address of libraryCardMedia(work).full) {
    const ratio = ratios.get(address) ?? (await measure(address, signal))
    if (!ratio) continue
    ratios.set(address, ratio)
    covers.set(work.tweet_id, { address, ratio })
    return knownCover(work)
  }
  return undefined
}

async function measure(address: string, own: AbortSignal) {
  if (own.aborted) return undefined
  const image = Object.assign(new Image(), { referrerPolicy: 'no-referrer', src: address })
  const signal = AbortSignal.any([own, AbortSignal.timeout(LONGEST_PROBE_MS)])
  try {
    await decodeImage(image, signal) // the page has six connections, and a canvas that saves needs one of them
    return image.naturalWidth / image.naturalHeight
  } catch {
    return undefined
  }
}

import { LRUCache } from 'lru-cache'
import pLimit from 'p-limit'
import { decodeImage, previewUrl } from '#renderer/media'

/** The posters that have loaded, by their video's address. */
export const posterCache = new LRUCache<string, string>({ max: 256 })

/** The server makes each with ffmpeg, and the page has few connections to it. */
const slots = pLimit(2)

/** The address of a video's poster once it has loaded; nothing where there is none, or nobody wants it any more. */
export function loadPoster(src: string, signal: AbortSignal) {
  const url = previewUrl(src)
  return slots(async () => {
    if (url === src || signal.aborted) return
    try {
      await decodeImage(Object.assign(new Image(), { src: url }), signal)
      posterCache.set(src, url)
      return url
    } catch {
      return // the player shows the video's own first frame then
    }
  })
}
